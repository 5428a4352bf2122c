import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { entries, type EntryName } from '#backend/foundation/entries.ts'
import { root } from '../setup/packages.js'
import { ownTarget, programName, type BuildTarget } from './build-target.ts'

export const orbiterExecutable = programName('orvane-orbiter')
export const mcpProxyScript = 'mcp-proxy.mjs'

export const orbiterPackage = '@lydell/node-pty'

/** An executable can't hold them: the system loads their binaries from files. */
const packagesBeside = ({ platform, arch }: BuildTarget) => [orbiterPackage, `${orbiterPackage}-${platform}-${arch}`]

/**
 * Makes the Orbiter as one executable that runs without Orvane, with what must lie beside it, and the script that it runs
 * for agents that speak MCP over pipes (`orvane-orbiter mcp-proxy.mjs`).
 */
export async function buildOrbiter(folder: string, target: BuildTarget = ownTarget): Promise<void> {
  const work = mkdtempSync(join(tmpdir(), 'orvane-build-'))
  try {
    const main = await bundleOrbiter(folder, work, target)
    const output = join(folder, programName('orvane-orbiter', target))
    const config = join(work, 'executable.json')
    const options = {
      disableExperimentalSEAWarning: true,
      // Nobody may change what it does through its environment.
      execArgvExtension: 'none',
      // It has to call a function of Windows.
      ...(target.platform === 'win32' && { execArgv: ['--experimental-ffi', '--disable-warning=ExperimentalWarning'] }),
    }
    const executable = target === ownTarget ? {} : { executable: target.node }
    writeFileSync(config, JSON.stringify({ main, mainFormat: 'module', output, ...executable, ...options }))
    execFileSync(process.execPath, ['--build-sea', config], { stdio: ['ignore', 'ignore', 'inherit'] })
    // macOS runs nothing unsigned, and the executable is no longer what its maker signed.
    if (target.platform === 'darwin') execFileSync('codesign', ['--force', '--sign', '-', output])
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}

/** Builds all that the Orbiter is made of, beside Node.js. Answers the script that the executable will run. */
export async function bundleOrbiter(folder: string, mainFolder: string, target: BuildTarget): Promise<string> {
  const main = await bundle('orbiter', mainFolder, 'orbiter.mjs')
  mkdirSync(folder, { recursive: true })
  await bundle('mcp-proxy', folder, mcpProxyScript)
  for (const name of packagesBeside(target)) {
    cpSync(join(target.packagesRoot, 'node_modules', name), join(folder, 'node_modules', name), {
      recursive: true,
      dereference: true,
    })
  }
  return main
}

/** Builds one file without neighbours. What it loads later is in it too, and costs nothing until then. */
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
