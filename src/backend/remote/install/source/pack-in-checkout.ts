import { join } from 'node:path'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'

const packLimitMs = 15 * 60_000

/** Runs the command that packs the server. `build` is the folder of the running build, if it was built. */
export const createLayerPacker =
  ({ checkout, build }: { checkout: string; build: string | null }) =>
  async (platformKey: PlatformKey): Promise<void> => {
    const args = [join(checkout, 'scripts/run.js'), 'layers', platformKey, ...(build === null ? [] : [build])]
    const run = await runExecFile(process.execPath, args, packLimitMs, { cwd: checkout })
    if (run.exitCode !== 0) throw new Error(run.stderr.trim().slice(-1000) || 'The server could not be packed.')
  }
