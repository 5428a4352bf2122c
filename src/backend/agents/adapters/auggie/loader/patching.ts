import type { PrebundledMcp, Replacement, SupportedBuild } from './builds.ts'

/**
 * Replaces texts in the program's script. This function runs here and, as text, inside the program (see
 * `loader-source.ts`): it may use nothing outside itself.
 */
export function createPatcher() {
  const { createHash } = process.getBuiltinModule('node:crypto')
  const { readFileSync, realpathSync } = process.getBuiltinModule('node:fs')
  const { join } = process.getBuiltinModule('node:path')
  const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

  /** The changed source; undefined unless every text occurs as often as it should. */
  function replaceAll(source: string, replacements: readonly Replacement[]): string | undefined {
    if (!replacements.every(({ from, count = 1 }) => source.split(from).length - 1 === count)) return undefined
    return replacements.reduce((text, { from, to }) => text.split(from).join(to), source)
  }

  return {
    /** The patched script; undefined when the file is not exactly that build. */
    patchScript(path: string, build: SupportedBuild): string | undefined {
      const bytes = readFileSync(path)
      const all = [...build.replacements, ...(build.effortReplacements ?? []), ...(build.hookReplacements ?? [])]
      return digestOf(bytes) === build.sha256 ? replaceAll(bytes.toString(), all) : undefined
    },

    patchExtension(entryPath: string, expected: PrebundledMcp): { path: string; source: string; manifest: string } {
      const paths = ['manifest.json', 'mcp/index.js'].map((name) => join(`${entryPath}.d`, 'extensions', name))
      let fault = 'Auggie MCP unavailable: prebundled extension layout unavailable'
      try {
        const [manifest, script] = paths.map((path) => readFileSync(path)) as [Buffer, Buffer]
        const source = replaceAll(script.toString(), expected.replacements)
        if (paths.some((path) => realpathSync(path) !== path))
          fault = 'Auggie MCP unavailable: prebundled extension path is not canonical'
        else if (digestOf(manifest) !== expected.manifestSha256 || digestOf(script) !== expected.sha256)
          fault = 'Auggie MCP unavailable: prebundled extension identity mismatch'
        else if (source === undefined) fault = 'Auggie MCP unavailable: prebundled extension shape mismatch'
        else return { path: paths[1]!, source, manifest: manifest.toString() }
      } catch {
        // The layout is unavailable.
      }
      throw new Error(fault)
    },
  }
}
