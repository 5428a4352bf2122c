import { posix } from 'node:path'
import { entries, type EntryName } from '#backend/foundation/entries.ts'
import packageFile from '../../package.json' with { type: 'json' }

const isTest = (file: string) => /\.test\.tsx?$/.test(file)
const isSource = (file: string) => /\.(?:[jt]sx?|css|html)$/.test(file)

/** Every test runs with them and what they import, and none names them. */
const neededByAll = [
  'package-lock.json',
  '.npmrc',
  'vitest.config.ts',
  'test/patient-waits.ts',
  'test/quick-imports.ts',
  'test/report-failures.ts',
]
/** They find by its name what others ask them for, or what lies in a build. Who asks says the name. */
const namedByOthers = new Set([
  'scripts/run.js',
  'src/backend/foundation/entries.ts',
  'src/platform/updater/release.ts',
  'src/server/built-files.ts',
])

const aliases = Object.entries(packageFile.imports).map(([from, to]) => [from.slice(0, -1), to.slice(2, -1)] as const)
/** A quoted text that may be a path. Parts that are only known at run time have become `**`. */
const pathPattern = /(?<=['"`(])[\w.@#*/{},-]+(?=['"`)?])/g
const unknownPart = /\$\{(?:[^{}]|\{[^{}]*\})*\}/g
/** Whoever lists a folder may read all that lies in it. */
const listing = /\b(?:readdir|opendir|glob|cp)(?:Sync)?\(|\bdiscover\(/
const ownPlace = /\bimport\.meta\.(?:url|dirname|filename|glob)\b/
/** The place of a module where it only begins a path that is written out, or finds a package. */
const pathStart =
  /createRequire\(import\.meta\.url\)|new URL\((?:'[^']+'|`[^`]+`), import\.meta\.url\)|join\(import\.meta\.dirname, '|\$\{import\.meta\.dirname\}\/|import\.meta\.url\.endsWith|import\.meta\.glob/g

interface Change {
  /** Of the whole project, as paths from its top. */
  files: readonly string[]
  /** Those that are gone among them. */
  changed: readonly string[]
  read: (file: string) => string
}

/**
 * The tests that a change can reach: through imports, and through whatever else names a file or its folder, such as a
 * program that is started or a page that is built. A text that names a file by chance only has more tests run.
 */
export function findReachedTests({ files, changed, read }: Change): string[] {
  const tree = listTree([...files, ...changed])
  const users = new Map<string, string[]>()
  for (const file of files.filter(isSource)) {
    for (const each of findUsed(file, read(file), tree)) {
      const others = users.get(each)
      if (others) others.push(file)
      else users.set(each, [file])
    }
  }
  // A set also hands out what is added meanwhile.
  const reached = new Set(changed)
  for (const file of reached) for (const user of users.get(file) ?? []) reached.add(user)
  const needed = new Set(neededByAll)
  for (const file of needed) {
    if (!isSource(file) || !files.includes(file)) continue
    for (const [, path = ''] of withoutTypes(read(file)).matchAll(/ from '([.#][^']+)'/g))
      needed.add(resolve(file, path))
  }
  const isForAll = changed.some((file) => needed.has(file))
  return files.filter((file) => isTest(file) && (isForAll || reached.has(file)))
}

/** Types are gone when a test runs. */
const withoutTypes = (source: string) => source.replaceAll(/^(?:import|export) type [^'"]* from .*$/gm, '')

function resolve(file: string, path: string): string {
  const alias = aliases.find(([from]) => path.startsWith(from))
  return alias ? alias[1] + path.slice(alias[0].length) : posix.join(posix.dirname(file), path)
}

interface Tree {
  files: ReadonlySet<string>
  /** By folder. Tests are nobody's but their own. */
  below: ReadonlyMap<string, readonly string[]>
}

function listTree(all: readonly string[]): Tree {
  const below = new Map<string, string[]>()
  for (const file of all.filter((each) => !isTest(each))) {
    for (let folder = posix.dirname(file); ; folder = posix.dirname(folder)) {
      const others = below.get(folder)
      if (others) others.push(file)
      else below.set(folder, [file])
      if (folder === '.') break
    }
  }
  return { files: new Set(all), below }
}

function findUsed(file: string, source: string, { files, below }: Tree): Set<string> {
  const text = withoutTypes(source.replaceAll(/^\s*(?:\/\/|\/?\*).*$/gm, ''))
  const own = posix.dirname(file)
  const used = new Set<string>()
  const add = (path: string) => files.has(path) && used.add(path)
  const paths = [...new Set(text.replaceAll(unknownPart, '**').match(pathPattern))].map((path) =>
    path.startsWith('#') ? resolve(file, path) : path.replace(/^(?:\*\*)?\/*/, ''),
  )
  for (const path of paths) {
    add(posix.join(own, path))
    add(posix.normalize(path))
  }
  for (const [, name] of text.matchAll(/\bentryFile\('([\w-]+)'\)/g)) add(`src/${entries[name as EntryName]}`)
  if (/scripts\/run\.js|\bnpm\b/.test(text)) for (const path of paths) add(`scripts/commands/${path}.ts`)
  if (namedByOthers.has(file)) return used

  const folders = new Set(ownPlace.test(text.replaceAll(pathStart, '')) ? [own] : [])
  const knowsPlace = ownPlace.test(text)
  // Tests and scripts run at the top of the project.
  const isAtTop = !file.startsWith('src/') || (isTest(file) && listing.test(text))
  const places = paths.flatMap((path) => {
    const besideFile = knowsPlace ? [posix.join(own, path)] : []
    if (/^\.\.?(?:\/|$)/.test(path)) return besideFile
    return /\w\//.test(path) ? [...besideFile, ...(isAtTop ? [path] : [])] : []
  })
  for (const place of places) {
    const [start = ''] = place.split('*', 1)
    if (start === place) {
      const folder = posix.join(place, '.').replace(/\/$/, '')
      if (below.has(folder)) folders.add(folder)
    } else {
      const pattern = new RegExp(
        `^${place
          .split(/\*+/)
          .map((part) => RegExp.escape(part))
          .join('.*')}$`,
      )
      for (const each of below.get(posix.dirname(`${start}*`)) ?? []) if (pattern.test(each)) used.add(each)
    }
  }
  for (const folder of folders) {
    const named = paths.map((path) => posix.join(folder, path)).filter((each) => files.has(each))
    for (const each of named.length === 0 || listing.test(text) ? below.get(folder)! : named) used.add(each)
  }
  return used
}
