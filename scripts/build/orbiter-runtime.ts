import { createReadStream, createWriteStream, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { constants, createBrotliCompress } from 'node:zlib'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { describeRuntimeFiles, writeRuntimeIndex } from '#backend/terminals/runtimes/write-runtime-source.ts'
import { ownTarget, programName } from './build-target.ts'
import { buildOrbiter, mcpProxyScript } from './orbiter.ts'

/** Smaller files aren't worth the time that unpacking takes. */
const packedFromBytes = 1024 * 1024

/** Makes the folder that Orbiters are published from. What is to be delivered is packed, which takes a while. */
export async function buildOrbiterRuntime(folder: string, { isPacked = true, target = ownTarget } = {}): Promise<void> {
  const orbiter = programName('orvane-orbiter', target)
  mkdirSync(dirname(folder), { recursive: true })
  const work = mkdtempSync(`${folder}-`)
  try {
    await buildOrbiter(work, target)
    const entries = describeRuntimeFiles(work, orbiter)
    const packed: Record<string, { encoding: 'br'; source: string }> = {}
    for (const { path } of entries) {
      const file = join(work, path)
      if (!isPacked || statSync(file).size < packedFromBytes) continue
      const source = `packed/${path}.br`
      packed[path] = { encoding: 'br', source }
      mkdirSync(dirname(join(work, source)), { recursive: true })
      await pack(file, join(work, source))
      rmSync(file)
    }
    writeRuntimeIndex(work, { entries, orbiter, mcpProxy: mcpProxyScript, packed }, target)
    rmSync(folder, { recursive: true, force: true })
    await renameWhenFree(work, folder)
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}

/** Five per cent smaller would take twenty times as long. */
const quality = 5

async function pack(file: string, destination: string): Promise<void> {
  const params = {
    [constants.BROTLI_PARAM_QUALITY]: quality,
    [constants.BROTLI_PARAM_LGWIN]: constants.BROTLI_MAX_WINDOW_BITS,
    [constants.BROTLI_PARAM_SIZE_HINT]: statSync(file).size,
  }
  await pipeline(createReadStream(file), createBrotliCompress({ params }), createWriteStream(destination))
}
