import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { getCompileCacheDir } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { entryFile } from '#backend/foundation/entries.ts'
import { mcpProxyPath } from './runtime-names.ts'
import { describeRuntimeFiles, writeRuntimeIndex } from './write-runtime-source.ts'

const orbiter = 'orvane-orbiter'

/**
 * Creates a runtime for running Orvane from its sources: small files that start the Orbiter and its scripts where they
 * lie, with the Node that runs us. Windows can't start such files, so there the runtime has to be built.
 */
export function writeLauncherSource(sourceRoot: string): void {
  const quote = (path: string) => `'${path.replaceAll("'", `'\\''`)}'`
  rmSync(sourceRoot, { recursive: true, force: true })
  mkdirSync(sourceRoot, { recursive: true, mode: 0o700 })
  const command = [process.execPath, entryFile('orbiter')].map(quote).join(' ')
  // Node keeps what it compiled below a folder for its version. An Orbiter passes nothing of its environment on.
  const compiled = getCompileCacheDir()
  const cache = compiled ? `NODE_COMPILE_CACHE=${quote(dirname(compiled))} ` : ''
  writeFileSync(join(sourceRoot, orbiter), `#!/bin/sh\n${cache}exec ${command} "$@"\n`, { mode: 0o755 })
  writeFileSync(
    join(sourceRoot, mcpProxyPath),
    `import ${JSON.stringify(pathToFileURL(entryFile('mcp-proxy')).href)}\n`,
  )
  writeRuntimeIndex(sourceRoot, { entries: describeRuntimeFiles(sourceRoot, orbiter), orbiter, mcpProxy: mcpProxyPath })
}
