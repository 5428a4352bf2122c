import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { platformKeys } from '#common/remote/platform-key.ts'
import { packedLayersFolder } from '#backend/remote/install/source/build-source.ts'
import { dist, prepareDist } from '../build/prepare.ts'
import { withLock } from '../setup/lock.js'
import { layersLock, root } from '../setup/packages.js'

const folder = join(root, packedLayersFolder)
const ownKey = `${process.platform}-${process.arch}`

/**
 * Packs the server that desktops install on other machines: `npm run layers -- [SYSTEM] [BUILD]`. Connecting to a machine
 * does so by itself; then BUILD is the folder of the build that connects.
 */
export default async function layers([wanted = ownKey, build]: string[]): Promise<number> {
  const platformKey = platformKeys.find((key) => key === wanted)
  if (!platformKey) {
    console.error(`Usage: npm run layers -- [${platformKeys.join(' | ')}]`)
    return 1
  }
  const hasBuild = build !== undefined && existsSync(join(build, 'build.json'))
  if (!hasBuild) await prepareDist()
  await withLock(layersLock, async () => {
    const { prepareTarget } = await import('../build/foreign-target.ts')
    const { packHostLayers } = await import('../build/host-layers.ts')
    const target = await prepareTarget(platformKey)
    const manifest = await packHostLayers({ build: hasBuild ? build : dist, folder, target })
    for (const { id, gzBytes = 0 } of manifest.layers) console.log(`${id}: ${(gzBytes / 1e6).toFixed(1)} MB`)
    console.log(`The server for ${platformKey} is in ${relative(process.cwd(), folder)}.`)
  })
  return 0
}
