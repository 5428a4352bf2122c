import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { makeTarballUnavailableError } from '../layers/layer-errors.ts'
import { parseLayerManifest, presentManifestLayers, type ServerLayer } from '../layers/manifest.ts'
import type { LayerOptions } from './build-source.ts'
import { manifestName } from './pack-layers.ts'

/**
 * Downloads an address into a new file. Refuses addresses without encryption, where anybody on the way could change the
 * programs.
 */
export type DownloadFile = (
  address: string,
  path: string,
  options: { signal?: AbortSignal; onProgress?: (transferred: number, total: number) => void },
) => Promise<void>

export interface LayerStoreOptions {
  /** The address of the folder that holds the files of one version. */
  address: string
  cacheFolder: string
  version: string
  download: DownloadFile
}

/** The maker's store of packed servers, with a cache of downloaded files. */
export function createLayerStore({ address, cacheFolder, version, download }: LayerStoreOptions) {
  const addressOf = (path: string) => `${address}/${basename(path)}`

  /** Downloads a file. It appears under its name only once it is complete and `accept` has let it pass. */
  async function fetchFile(
    path: string,
    accept: (partial: string) => Promise<void>,
    options: Parameters<DownloadFile>[2],
  ): Promise<void> {
    const partial = `${path}.${randomBytes(6).toString('hex')}`
    await mkdir(cacheFolder, { recursive: true })
    try {
      await download(addressOf(path), partial, options)
      await accept(partial)
      await renameWhenFree(partial, path)
    } finally {
      await rm(partial, { force: true })
    }
  }

  return {
    addressOf,
    async resolveLayers(platformKey: PlatformKey, { signal, onProgress }: LayerOptions = {}): Promise<ServerLayer[]> {
      const path = join(cacheFolder, manifestName(version, platformKey))
      const read = async (file: string) => {
        const layers = presentManifestLayers(parseLayerManifest(JSON.parse(await readFile(file, 'utf8'))), cacheFolder)
        // They run as programs, on somebody's machine.
        const unproven = layers.find(({ sha256 }) => !sha256)
        if (unproven) throw new Error(`The layer ${unproven.id} of the remote server has no sha256.`)
        return layers
      }
      const known = await read(path).catch(() => undefined)
      if (known) return known
      onProgress?.({ stage: 'downloading' })
      const checkManifest = async (partial: string) => {
        await read(partial)
      }
      try {
        await fetchFile(path, checkManifest, signal ? { signal } : {})
        return await read(path)
      } catch (err) {
        signal?.throwIfAborted()
        throw makeTarballUnavailableError('release', platformKey, version, addressOf(path), err)
      }
    },

    async ensureDownloaded(
      platformKey: PlatformKey,
      layers: readonly ServerLayer[],
      { signal, onProgress }: LayerOptions = {},
    ): Promise<ServerLayer[]> {
      const bytesTotal = layers.reduce((sum, { gzBytes }) => sum + gzBytes, 0)
      let bytesDone = 0
      for (const layer of layers) {
        const { id, tarballPath, gzBytes, sha256 } = layer
        const isThere = (await stat(tarballPath).catch(() => undefined))?.size === gzBytes
        if (!isThere || (await hashFile(tarballPath)) !== sha256) {
          await fetchFile(
            tarballPath,
            async (partial) => {
              if ((await hashFile(partial)) !== sha256)
                throw new Error(`The layer ${id} was damaged on its way here. Try again.`)
            },
            {
              ...(signal && { signal }),
              onProgress: (transferred) =>
                onProgress?.({ stage: 'downloading', bytesDone: bytesDone + transferred, bytesTotal }),
            },
          ).catch((err: unknown) => {
            signal?.throwIfAborted()
            throw makeTarballUnavailableError('release', platformKey, version, addressOf(tarballPath), err)
          })
        }
        bytesDone += gzBytes
      }
      await removeOthers()
      return [...layers]
    },
  }

  /** Deletes the files of other versions from the cache. */
  async function removeOthers(): Promise<void> {
    const isCurrent = (name: string) => name.startsWith(`orvane-server-${version}-`) && name.endsWith('.manifest.json')
    const current = (await readdir(cacheFolder)).filter(isCurrent)
    const texts = await Promise.all(current.map((name) => readFile(join(cacheFolder, name), 'utf8')))
    const kept = new Set([
      ...current,
      ...texts.flatMap((text) => parseLayerManifest(JSON.parse(text)).layers.map(({ file }) => file)),
    ])
    const dayOld = Date.now() - 24 * 60 * 60_000
    for (const name of await readdir(cacheFolder)) {
      const path = join(cacheFolder, name)
      // Another instance may be fetching one just now.
      if (!kept.has(name) && ((await stat(path).catch(() => undefined))?.mtimeMs ?? 0) < dayOld)
        await rm(path, { force: true })
    }
  }
}
