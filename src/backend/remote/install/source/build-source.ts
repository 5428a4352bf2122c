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

/** The source of the server's build that this desktop installs on hosts. */
export interface RemoteServerBuildSource {
  resolveLayers(platformKey: PlatformKey, options?: LayerOptions): Promise<ServerLayer[]>
  /** Makes sure that the layers' files are here, and answers the layers with their paths. */
  ensureLayersDownloaded(
    platformKey: PlatformKey,
    layers: readonly ServerLayer[],
    options?: LayerOptions,
  ): Promise<ServerLayer[]>
  /** The address at which a host can fetch a layer itself; undefined when there is none. */
  cdnLayerUrl(layer: ServerLayer, platformKey: PlatformKey): string | undefined
  /** The id of the build that can be installed now. */
  availableBuildId(): string
  /** Calls the listener whenever another build becomes available. Answers a function that ends this. @uncalled */
  watchAvailableBuildId(listener: () => void): () => void
}

export interface BuildSourceOptions {
  /** The folder of the checkout, or of the release. */
  appPath: string
  isPackaged: boolean
  /** The address of the maker's store of layers; '' when there is none. */
  r2PublicUrl: string
  channel: string
  appVersion: string
  /** Null for a program that runs from its sources. */
  buildId: string | null
  userDataPath: string
  logger: ScopedLogger
  download: DownloadFile
  /**
   * Packs this build for a system, into the folder of `layersFolderOf`. Does nothing when it lacks something that is
   * needed for that.
   */
  packLayers: (platformKey: PlatformKey) => Promise<void>
  watch?: Pick<typeof import('node:fs'), 'watchFile' | 'unwatchFile'>
}

/** In a checkout, the folder of packed layers; in a release, that of the files from which they are packed. */
export const packedLayersFolder = 'out/remote'

/**
 * The folder in which packed layers wait for a host. A release may lie where only an administrator can write, so it has
 * them elsewhere.
 */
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

/** A source that packs the layers itself once a host needs them. */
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

  /**
   * Packs the layers once for all windows that connect at the same time. A window that gives up doesn't stop the
   * packing for the others.
   */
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
