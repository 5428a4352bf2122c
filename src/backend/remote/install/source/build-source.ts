import { existsSync, readFileSync, unwatchFile, watchFile } from 'node:fs'
import { join } from 'node:path'
import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { makeTarballUnavailableError } from '../layers/layer-errors.ts'
import { parseLayerManifest, presentManifestLayers, type ServerLayer } from '../layers/manifest.ts'
import type { OnProgress } from '../staged-command.ts'
import { createLayerStore, type DownloadFile } from './layer-store.ts'
import { buildIdFileName, manifestName } from './pack-layers.ts'

export interface LayerOptions {
  signal?: AbortSignal
  onProgress?: OnProgress
}

/** Where the server comes from that this desktop installs on hosts. */
export interface RemoteServerBuildSource {
  resolveLayers(platformKey: PlatformKey, options?: LayerOptions): Promise<ServerLayer[]>
  /** The same layers, with files that are there. */
  ensureLayersDownloaded(
    platformKey: PlatformKey,
    layers: readonly ServerLayer[],
    options?: LayerOptions,
  ): Promise<ServerLayer[]>
  /** From where a host can fetch a layer itself. */
  cdnLayerUrl(layer: ServerLayer, platformKey: PlatformKey): string | undefined
  /** Of the server that can be installed now. */
  availableBuildId(): string
  /** Answers what stops the watch. */
  watchAvailableBuildId(listener: () => void): () => void
}

export interface BuildSourceOptions {
  /** Of the checkout, or of the release. */
  appPath: string
  isPackaged: boolean
  /** Of the maker's store of layers; '' when there is none. */
  r2PublicUrl: string
  channel: string
  appVersion: string
  /** Null for a program that runs from its sources. */
  buildId: string | null
  userDataPath: string
  logger: ScopedLogger
  download: DownloadFile
  /** Packs this build for the system, into the folder of `layersFolderOf`. Does nothing when it lacks what that takes. */
  packLayers: (platformKey: PlatformKey) => Promise<void>
  watch?: Pick<typeof import('node:fs'), 'watchFile' | 'unwatchFile'>
}

/** Below the folder of a checkout: packed layers. Below that of a release's version: what they are packed from. */
export const packedLayersFolder = 'out/remote'

/** Where layers wait for a host. A release may lie where only an administrator writes. */
export const layersFolderOf = ({
  appPath,
  isPackaged,
  userDataPath,
}: Pick<BuildSourceOptions, 'appPath' | 'isPackaged' | 'userDataPath'>): string =>
  isPackaged ? join(userDataPath, 'remote-server-cache') : join(appPath, packedLayersFolder)

const watchEveryMs = 5_000

export function createRemoteServerBuildSource(options: BuildSourceOptions): RemoteServerBuildSource {
  return options.isPackaged && options.r2PublicUrl ? createStoreSource(options) : createFolderSource(options)
}

function createStoreSource({
  r2PublicUrl,
  channel,
  appVersion,
  download,
  ...places
}: BuildSourceOptions): RemoteServerBuildSource {
  const store = createLayerStore({
    address: `${r2PublicUrl}/${channel}/${appVersion}`,
    cacheFolder: layersFolderOf(places),
    version: appVersion,
    download,
  })
  return {
    resolveLayers: (...request) => store.resolveLayers(...request),
    ensureLayersDownloaded: (...request) => store.ensureDownloaded(...request),
    cdnLayerUrl: ({ tarballPath }) => store.addressOf(tarballPath),
    availableBuildId: () => appVersion,
    watchAvailableBuildId: () => () => {},
  }
}

/** The layers are packed when a host wants them. */
function createFolderSource({
  isPackaged,
  appVersion,
  buildId,
  logger,
  packLayers,
  watch = { watchFile, unwatchFile },
  ...places
}: BuildSourceOptions): RemoteServerBuildSource {
  const folder = layersFolderOf({ isPackaged, ...places })
  const buildIdFile = join(folder, buildIdFileName)
  const packing = new Map<PlatformKey, Promise<void>>()
  const availableBuildId = () =>
    buildId ?? (existsSync(buildIdFile) ? readFileSync(buildIdFile, 'utf8').trim() : appVersion)

  const readManifest = (platformKey: PlatformKey) => {
    const path = join(folder, manifestName(appVersion, platformKey))
    if (!existsSync(path)) return undefined
    const manifest = parseLayerManifest(JSON.parse(readFileSync(path, 'utf8')))
    const isWhole = manifest.layers.every(({ file }) => !file || existsSync(join(folder, file)))
    return isWhole && manifest.buildId === availableBuildId() ? manifest : undefined
  }

  /** Several windows may connect at once. One that gives up ends nothing for the others. */
  function pack(platformKey: PlatformKey): Promise<void> {
    const running = packing.get(platformKey) ?? packLayers(platformKey).finally(() => packing.delete(platformKey))
    packing.set(platformKey, running)
    return running
  }

  return {
    async resolveLayers(platformKey, { signal, onProgress } = {}) {
      let manifest = readManifest(platformKey)
      let cause: unknown
      if (!manifest) {
        onProgress?.({ stage: 'downloading' })
        await rejectOnAbort(pack(platformKey), signal).catch((err: unknown) => (cause = err))
        signal?.throwIfAborted()
        if (!cause) manifest = readManifest(platformKey)
      }
      if (manifest) return presentManifestLayers(manifest, folder)
      const mode = isPackaged ? 'installed' : 'development'
      const error = makeTarballUnavailableError(mode, platformKey, appVersion, folder, cause)
      logger.warn(error.message, { platformKey, folder, reason: cause && errorMessage(cause) })
      throw error
    },
    ensureLayersDownloaded: async (_platformKey, layers) => [...layers],
    cdnLayerUrl: () => undefined,
    availableBuildId,
    watchAvailableBuildId(listener) {
      const look = (now: { mtimeMs: number }, before: { mtimeMs: number }) => {
        if (now.mtimeMs !== before.mtimeMs) listener()
      }
      watch.watchFile(buildIdFile, { interval: watchEveryMs, persistent: false }, look)
      return () => {
        watch.unwatchFile(buildIdFile, look)
      }
    },
  }
}
