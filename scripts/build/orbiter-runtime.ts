/*
 * Builds the Orbiter in a working folder, describes its files, packs the executable if asked to,
 * and writes the index that ties these together. The result replaces the old folder only at the
 * end, so a failed build leaves that one as it was.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { packFile } from '#backend/foundation/files/packed-file.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import type { RuntimeIndexFile } from '#backend/terminals/runtimes/runtime-index.ts'
import { describeRuntimeFiles, writeRuntimeIndex } from '#backend/terminals/runtimes/write-runtime-source.ts'
import { ownTarget, programName } from './build-target.ts'
import { buildOrbiter, mcpProxyScript } from './orbiter.ts'

/** Makes the folder that Orbiters are published from. What is to be delivered is packed. */
export async function buildOrbiterRuntime(folder: string, { isPacked = true, target = ownTarget } = {}): Promise<void> {
  const orbiter = programName('orvane-orbiter', target)
  mkdirSync(dirname(folder), { recursive: true })
  // Made beside the final folder, not in the system's temporary one, because a rename can't cross
  // file systems.
  const work = mkdtempSync(`${folder}-`)
  try {
    await buildOrbiter(work, target)
    // This has to come before packing, which removes the plain executable and adds the folder
    // `packed`.
    const entries = describeRuntimeFiles(work, orbiter)
    const packed: RuntimeIndexFile['packed'] = {}
    if (isPacked) {
      // Nearly all of it is Node.js, which lies beside it anyway.
      packed[orbiter] = { encoding: 'node', source: `packed/${orbiter}` }
      mkdirSync(join(work, 'packed'))
      await packFile(join(work, orbiter), join(work, packed[orbiter].source), target.node)
      rmSync(join(work, orbiter))
    }
    writeRuntimeIndex(work, { entries, orbiter, mcpProxy: mcpProxyScript, packed }, target)
    rmSync(folder, { recursive: true, force: true })
    await renameWhenFree(work, folder)
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}
