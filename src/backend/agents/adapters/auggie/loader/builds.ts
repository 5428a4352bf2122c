/** The builds of the program that the compatibility loader may change as they are loaded. */

export interface Replacement {
  from: string
  to: string
  /** How often `from` occurs before any replacement; without it, once. */
  count?: number
}

export interface PrebundledMcp {
  manifestSha256: string
  sha256: string
  replacements: readonly Replacement[]
}

export interface SupportedBuild {
  version: string
  /** The base name of the package's script, and its digest. */
  entryFile: string
  sha256: string
  replacements: readonly Replacement[]
  effortReplacements?: readonly Replacement[]
  /** Changes that make the build send native hook events; without them, it sends none. */
  hookReplacements?: readonly Replacement[]
  prebundledMcp?: PrebundledMcp
}

/**
 * Holds only builds that somebody has checked, and whose maker allows the change. None is: the licence of 0.36.0, the only one
 * on npm that works here, forbids it. Every other build runs as it is, without the loader.
 */
export const supportedBuilds: readonly SupportedBuild[] = []

/** What five identifiers of the script are called in one build. */
type Names = Record<'settings' | 'scope' | 'merge' | 'stdio' | 'remote', string>

/** Builds whose code differs only in what those identifiers are called. */
export interface BuildFamily {
  names: Names
  prefix: string
  snippet(names: Names): string
  anchor: string
  further: readonly Replacement[]
}

/** @uncalled */
export function familyReplacements(family: BuildFamily, overrides: Partial<Names> = {}): Replacement[] {
  const { prefix, anchor, names, further } = family
  return [{ from: anchor, to: prefix + family.snippet({ ...names, ...overrides }) + anchor }, ...further]
}

const lists = ['replacements', 'prebundledMcp', 'effortReplacements', 'hookReplacements'] as const

/** Statements that fill the loader's `patches`. It travels in a variable, so lists that rows share are written once. */
export function buildTableText(builds: readonly SupportedBuild[]): string {
  const lineOf = (build: SupportedBuild, at: number) => {
    const { version, entryFile, sha256 } = build
    const first = builds.findIndex((other) => lists.every((list) => other[list] === build[list]))
    const own = JSON.stringify({ version, entryFile, sha256 })
    return `patches.push(${first < at ? `{...patches[${first}],...${own}}` : JSON.stringify(build)});`
  }
  return builds.map(lineOf).join('\n')
}
