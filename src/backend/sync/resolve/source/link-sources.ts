/*
 * Resolves the imports and uses of names in a set of files against what the other files in the set
 * export. For each file the imports are settled first, by a finder that maps a module name to a
 * path; those that lead nowhere become plain bindings. The uses are then checked against the
 * file's own names or, for a namespace import, against the exports of its target.
 */
import { posix } from 'node:path'
import type { FileAnalysis, SourceReference } from './source-analysis.ts'
import type { ImportedName, SourceFacts } from './source-facts.ts'

/**
 * The order decides which file wins for a relative import: `./a` tries `a`, `a/index`, `a.ts`,
 * `a/index.ts` and then `a.tsx`.
 */
const scriptEndings = ['', '.ts', '.tsx', '.js', '.jsx', '.mts', '.mjs', '.cts', '.cjs'].flatMap((ending) => [
  ending,
  `/index${ending}`,
])
const pythonEndings = ['.py', '/__init__.py']

/** Holds what files say against each other. A module that isn't among them is taken to have what is asked of it. */
export function linkSources(
  sources: ReadonlyMap<string, SourceFacts>,
): Map<string, Pick<FileAnalysis, 'definitions' | 'bindings' | 'references'>> {
  const find = createFinder([...sources.keys()])

  function linkFile(file: string, { definitions, bindings: own, imports, uses }: SourceFacts) {
    // A copy, because unresolved imports are added below and the facts passed in must stay as they
    // are.
    const bindings = [...own]
    const linked = new Map<string, { target: string; module: SourceFacts; imported: ImportedName }>()
    for (const imported of imports) {
      const target = find(file, imported.from)
      if (target) linked.set(imported.local, { target, module: sources.get(target)!, imported })
      else bindings.push({ name: imported.local, line: imported.line })
    }
    // Imported names that were linked are missing here on purpose, as they get their references
    // from the imports. A global that the file doesn't declare, such as `console`, comes out
    // unresolved.
    const known = new Set([...definitions, ...bindings].map(({ name }) => name))
    // With exportsMore the export list is known to be incomplete, so a missing name proves nothing
    // and is accepted.
    const offers = ({ exported, exportsMore }: SourceFacts, name: string) =>
      name === '*' || exportsMore || exported.has(name)

    const references = Array.from(linked, ([name, { target, module, imported }]): SourceReference => {
      const { line, name: wanted } = imported
      return { name, line, resolved: offers(module, wanted) || isSubmodule(target, wanted), target: { file: target } }
    })
    for (const [name, line] of uses) {
      // A use is either `name` or `holder.member`. After `import * as util from './util.ts'`, the
      // use `util.read` is checked against the exports of that file; members of other holders are
      // passed over.
      const [holder = '', member] = name.split('.', 2)
      if (linked.has(name)) continue
      if (member === undefined) references.push({ name, line, resolved: known.has(name), target: { file } })
      const { target, module, imported } = linked.get(holder) ?? {}
      if (member === undefined || !target || imported?.name !== '*') continue
      references.push({ name, line, resolved: offers(module!, member), target: { file: target } })
    }
    return { definitions, bindings, references }
  }

  /** `from package import module` */
  const isSubmodule = (target: string, name: string) =>
    target.endsWith('/__init__.py') && find(target, `.${name}`) !== undefined

  return new Map(Array.from(sources, ([file, facts]) => [file, linkFile(file, facts)]))
}

/** Finds the file that a module's name stands for, as far as that can be told without the project's settings. */
function createFinder(files: readonly string[]) {
  const known = new Set(files)
  // Matches by path ending are guesses, so two candidates count as none.
  const only = (found: string[]) => (found.length === 1 ? found[0] : undefined)

  return (importer: string, from: string): string | undefined => {
    const folder = posix.dirname(importer)
    if (importer.endsWith('.py')) {
      const [, dots = '', path = ''] = /^(\.*)(.*)$/.exec(from) ?? []
      const parts = path.split('.').join('/')
      if (!dots) return only(pythonEndings.flatMap((ending) => endingWith(files, parts + ending)))
      // One dot means the importer's own folder, and each further dot goes one up: `..pkg.mod` in
      // `a/b/c.py` gives `a/pkg/mod`, tried as `.py` and then as a package.
      const base = posix.join(folder, ...Array.from({ length: dots.length - 1 }, () => '..'), parts)
      return pythonEndings.map((ending) => posix.normalize(base + ending)).find((file) => known.has(file))
    }
    const isRelative = /^\.{1,2}(?:\/|$)/.test(from)
    // An alias of the project, such as `#app/` or `@/`.
    const aliased = /^(?:#[^/]*|[@~])\/(.+)$/.exec(from)?.[1]
    const path = isRelative ? posix.join(folder, from) : aliased
    // A bare package name ends here and counts as outside the set.
    if (path === undefined) return undefined
    // The compiled name of a TypeScript file.
    const stems = [
      path,
      ...(/\.[cm]?jsx?$/.test(path)
        ? [path.replace(/\.([cm]?)jsx?$/, '.$1ts'), path.replace(/\.[cm]?jsx?$/, '.tsx')]
        : []),
    ]
    const candidates = stems.flatMap((stem) => scriptEndings.map((ending) => stem + ending))
    // A relative path names an exact place, so the first candidate wins. An alias hides its root
    // folder: `#app/util` is sought as any path ending in `util.ts` and so on, and has to match
    // just one file.
    return isRelative
      ? candidates.find((file) => known.has(file))
      : only(candidates.flatMap((candidate) => endingWith(files, candidate)))
  }
}

const endingWith = (files: readonly string[], path: string): string[] =>
  files.filter((file) => file === path || file.endsWith(`/${path}`))
