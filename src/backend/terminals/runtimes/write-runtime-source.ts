import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { canonicalManifest, digestOfManifest, parseManifest, type RuntimeEntry } from './manifest.ts'
import { scriptRuntimeName, shellRuntimeName } from './runtime-names.ts'
import { runtimeIndexFileName, type RuntimeIndexFile, type RuntimeRef } from './runtime-index.ts'

export interface RuntimeSource {
  /** Every file of the runtime, as it is published. */
  entries: RuntimeEntry[]
  /** Paths of entries: the Orbiter's program, and those below. */
  orbiter: string
  mcpProxy: string
  packed?: RuntimeIndexFile['packed']
}

/**
 * Lists the files below a folder as entries of a runtime. The Orbiter also runs scripts, so that there is only one
 * large program.
 */
export function describeRuntimeFiles(folder: string, orbiter: string): RuntimeEntry[] {
  const found = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = found.map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
  return paths.toSorted().map((path) => {
    const file = join(folder, path)
    const isProgram = path === orbiter || (statSync(file).mode & 0o100) !== 0
    return {
      path,
      mode: isProgram ? '755' : '644',
      sha256: createHash('sha256').update(readFileSync(file)).digest('hex'),
      kind: path === orbiter ? 'node' : 'file',
    }
  })
}

/** Writes the index and the manifests beside the files that they list. */
export function writeRuntimeIndex(
  sourceRoot: string,
  { entries, packed, ...names }: RuntimeSource,
  { platform, arch }: Pick<NodeJS.Process, 'platform' | 'arch'> = process,
): void {
  const writeManifest = (adapter: string): RuntimeRef => {
    // What can't be published must not be delivered either.
    const manifest = parseManifest({ adapter, entries })
    const text = `${canonicalManifest(manifest)}\n`
    const path = `manifests/${adapter}.json`
    mkdirSync(join(sourceRoot, 'manifests'), { recursive: true })
    writeFileSync(join(sourceRoot, path), text)
    return {
      manifest: path,
      manifestSha256: createHash('sha256').update(text).digest('hex'),
      runtimeDigest: digestOfManifest(manifest),
    }
  }
  const index: RuntimeIndexFile = {
    version: 1,
    platform,
    arch,
    node: names.orbiter,
    ...names,
    preloads: [],
    adapters: {},
    terminal: writeManifest(shellRuntimeName),
    nodeRuntime: writeManifest(scriptRuntimeName),
    ...(packed && { packed }),
  }
  writeFileSync(join(sourceRoot, runtimeIndexFileName), `${JSON.stringify(index, null, 2)}\n`)
}
