import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { entries, type EntryName } from '#backend/foundation/entries.ts'
import { root } from '../setup/packages.js'

export const orbiterExecutable = process.platform === 'win32' ? 'orvane-orbiter.exe' : 'orvane-orbiter'
export const mcpProxyScript = 'mcp-proxy.mjs'

/** An executable can't hold them: the system loads their binaries from files. */
const packagesBeside = ['@lydell/node-pty', `@lydell/node-pty-${process.platform}-${process.arch}`]

/**
 * Makes the Orbiter as one executable that runs without Orvane, with what must lie beside it, and the script that it runs
 * for agents that speak MCP over pipes (`orvane-orbiter mcp-proxy.mjs`).
 */
export async function buildOrbiter(folder: string): Promise<void> {
  const work = mkdtempSync(join(tmpdir(), 'orvane-build-'))
  try {
    const main = await bundle('orbiter', work, 'orbiter.mjs')
    mkdirSync(folder, { recursive: true })
    await bundle('mcp-proxy', folder, mcpProxyScript)
    for (const name of packagesBeside) {
      cpSync(join(root, 'node_modules', name), join(folder, 'node_modules', name), {
        recursive: true,
        dereference: true,
      })
    }
    const output = join(folder, orbiterExecutable)
    const config = join(work, 'executable.json')
    // Nobody may change what it does through its environment.
    const options = { disableExperimentalSEAWarning: true, execArgvExtension: 'none' }
    writeFileSync(config, JSON.stringify({ main, mainFormat: 'module', output, ...options }))
    execFileSync(process.execPath, ['--build-sea', config], { stdio: ['ignore', 'ignore', 'inherit'] })
    // macOS runs nothing unsigned, and the executable is no longer what its maker signed.
    if (process.platform === 'darwin') execFileSync('codesign', ['--force', '--sign', '-', output])
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}

/** One file without neighbours. What it loads later is in it too, and costs nothing until then. */
async function bundle(entry: EntryName, outDir: string, fileName: string): Promise<string> {
  await build({
    configFile: false,
    root,
    publicDir: false,
    logLevel: 'warn',
    ssr: { noExternal: true },
    build: {
      ssr: join(root, 'src', entries[entry]),
      target: 'esnext',
      outDir,
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: fileName, codeSplitting: false } },
    },
  })
  return join(outDir, fileName)
}
