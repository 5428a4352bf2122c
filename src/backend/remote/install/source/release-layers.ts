import { mkdir, open, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { sequentialize } from '#common/async/sequentialize.ts'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { unpackFile } from '#backend/foundation/files/packed-file.ts'
import { packedLayersFolder } from './build-source.ts'
import { linkFile, makeWorkFolder, packLayers } from './pack-layers.ts'

const serverPartsSchema = z.object({
  buildId: z.string(),
  layers: z.array(
    z.object({
      id: z.string(),
      isShared: z.boolean(),
      key: z.string(),
      /** Digests of the layer's files, by their paths on the host. */
      files: z.record(z.string(), z.string()),
    }),
  ),
  /** Where the release has each file, by the file's digest. */
  contents: z.record(
    z.string(),
    z.object({
      /** The path below the folder of the release's version. */
      path: z.string(),
      /** Set when the file was made by `packFile`; `like` is the digest of the file that it resembles. */
      packed: z.object({ isProgram: z.boolean(), like: z.string().optional() }).optional(),
    }),
  ),
})

/**
 * What a release brings of the server for one kind of system. It runs most of the same files itself, so these are only
 * named, and packed for a host when one needs them.
 */
export type ServerParts = z.infer<typeof serverPartsSchema>

export const serverPartsName = (platformKey: PlatformKey): string => `server-${platformKey}.json`

export interface ReleasePackerOptions {
  /** The folder of the release's version. */
  appPath: string
  /** The folder for the packed layers. */
  folder: string
  version: string
}

/** Packs layers from the files of a release. Does nothing for a system whose server the release doesn't bring. */
export function createReleasePacker({ appPath, folder, version }: ReleasePackerOptions) {
  // One after another, since systems share layers.
  return sequentialize(async (platformKey: PlatformKey): Promise<void> => {
    const text = await unlessMissing(readFile(join(appPath, packedLayersFolder, serverPartsName(platformKey)), 'utf8'))
    if (text === undefined) return
    const { buildId, layers, contents } = serverPartsSchema.parse(JSON.parse(text))
    await mkdir(folder, { recursive: true })
    const work = await makeWorkFolder(folder)
    try {
      const found = new Map<string, Promise<string>>()
      const find = (digest: string): Promise<string> => {
        const known = found.get(digest) ?? bring(digest)
        found.set(digest, known)
        return known
      }
      const bring = async (digest: string): Promise<string> => {
        const { path, packed } = contents[digest]!
        const brought = join(appPath, path)
        const file = packed ? join(work, digest) : brought
        if (packed) {
          await using source = await open(brought)
          const content = unpackFile(source, packed.like === undefined ? undefined : await find(packed.like))
          await writeFile(file, content, { mode: packed.isProgram ? 0o755 : 0o644 })
        }
        // It is about to run on another machine.
        if ((await hashFile(file)) !== digest) throw new Error(`${brought} is damaged. Install Orvane again.`)
        return file
      }
      const plans = layers.map(({ files, ...layer }) => ({
        ...layer,
        async layOut(content: string) {
          for (const [path, digest] of Object.entries(files)) await linkFile(await find(digest), join(content, path))
        },
      }))
      await packLayers(plans, { folder, platformKey, version, buildId })
    } finally {
      await rm(work, { recursive: true, force: true })
    }
  })
}
