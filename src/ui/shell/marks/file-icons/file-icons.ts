/*
 * Finds a file's icon from its name alone, without reading the file. The JSON table is turned once
 * into lookup maps from key to row number, which stay in a module variable. A lookup tries the
 * whole name, then its extensions from longest to shortest, then the language of the last
 * extension, and ends at the default row.
 */
import iconRows from './seti-icons.json' with { type: 'json' }

/** One character of the font Seti, and its colours; those are empty where the text's colour is meant. */
export interface FileIcon {
  glyph: string
  dark: string
  light: string
}

/**
 * A position in the JSON table, so it has to follow when rows are added before it or reordered.
 */
const defaultIconNumber = 38

/**
 * Keys must match the language column of the table, and extensions must be lower case, since names
 * are lowered before the lookup.
 */
const extensionsByLanguage = {
  bat: 'bat cmd',
  c: 'c h',
  clojure: 'clj cljc cljs',
  coffeescript: 'coffee',
  cpp: 'cc cpp cxx hpp',
  csharp: 'cs',
  css: 'css',
  'cuda-cpp': 'cu',
  dart: 'dart',
  dockerfile: 'dockerfile',
  fsharp: 'fs fsx',
  go: 'go',
  groovy: 'gradle groovy',
  handlebars: 'handlebars hbs',
  html: 'htm html',
  ignore: 'gitignore npmignore',
  java: 'java',
  javascript: 'cjs js mjs',
  javascriptreact: 'jsx',
  json: 'json',
  jsonc: 'jsonc',
  julia: 'jl',
  kotlin: 'kt kts',
  latex: 'tex',
  less: 'less',
  lua: 'lua',
  makefile: 'makefile mk',
  markdown: 'markdown md',
  'objective-c': 'm',
  'objective-cpp': 'mm',
  perl: 'pl pm',
  php: 'php',
  powershell: 'ps1 psm1',
  properties: 'properties',
  python: 'py',
  r: 'r',
  razor: 'cshtml',
  ruby: 'rb',
  rust: 'rs',
  scss: 'sass scss',
  shellscript: 'bash sh zsh',
  sql: 'sql',
  swift: 'swift',
  typescript: 'ts',
  typescriptreact: 'tsx',
  xml: 'xml xsd xsl',
  yaml: 'yaml yml',
}

type FileIconIndex = Record<'names' | 'extensions' | 'languages', Map<string, number>> & {
  languageOfExtension: Map<string, string>
}

let index: FileIconIndex | undefined

/**
 * Drops the empty pieces that a blank cell or a double space leaves, so that they never become
 * keys.
 */
const splitList = (list = '') => list.split(' ').filter(Boolean)

/** A row of the table: glyph, dark colour, light colour, then the file names, extensions and languages that take it. */
export function buildFileIconIndex(): FileIconIndex {
  const mapColumn = (column: number) =>
    new Map(iconRows.flatMap((row, number) => splitList(row[column]).map((key) => [key, number] as const)))
  // Where two rows claim the same key, the later row wins.
  return (index ??= {
    names: mapColumn(3),
    extensions: mapColumn(4),
    languages: mapColumn(5),
    languageOfExtension: new Map(
      Object.entries(extensionsByLanguage).flatMap(([language, list]) =>
        splitList(list).map((extension) => [extension, language] as const),
      ),
    ),
  })
}

export function fileIconFor(path: string): FileIcon {
  // Cuts at the last slash of either kind: C:\repo.js\src\MAIN.RS becomes main.rs. With no slash,
  // -1 + 1 keeps the whole name.
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1).toLowerCase()
  const [glyph = '', dark = '', light = ''] = iconRows[findIconNumber(name) ?? defaultIconNumber] ?? []
  return { glyph, dark, light: light || dark }
}

function findIconNumber(name: string): number | undefined {
  const { names, extensions, languages, languageOfExtension } = buildFileIconIndex()
  let found = names.get(name)
  let extension = ''
  // For app.config.test.ts this tries config.test.ts, test.ts and ts, and stops at the first hit.
  // A name without a dot, such as py, has no extension.
  for (let dot = name.indexOf('.'); found === undefined && dot !== -1; dot = name.indexOf('.', dot + 1)) {
    extension = name.slice(dot + 1)
    found = extensions.get(extension)
  }
  return found ?? languages.get(languageOfExtension.get(extension) ?? '')
}
