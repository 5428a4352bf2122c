import type { PinnedFile } from '#contract/voice-models/pinned-file.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { fetchVerifiedFile, modelCacheName, pinnedFileCacheKey } from './verified-cache.ts'

export interface ModelDownload {
  file: PinnedFile
  address: string
}

export interface DownloadProgress {
  file: string
  loaded: number
  total: number
  percent: number
}

/**
 * Why a download failed, for a message that says what to do. `unsupported-variant`: this machine needs another variant
 * of the model.
 */
export type DownloadFailure = 'unreachable' | 'no-space' | 'wrong-content' | 'unsupported-variant'

export class ModelDownloadError extends Error {
  override name = 'ModelDownloadError'
  readonly reason: DownloadFailure

  constructor(reason: DownloadFailure, cause: unknown) {
    super(errorMessage(cause), { cause })
    this.reason = reason
  }
}

/**
 * Asks the browser not to delete the models when it is short of space. Firefox asks the person, so no download waits
 * for the answer.
 */
export const keepStorage = (): void => void navigator.storage?.persist?.().catch(() => {})

export const openModelCache = (): Promise<Cache> => caches.open(modelCacheName)

export async function areFilesCached(files: readonly PinnedFile[]): Promise<boolean> {
  const cache = await openModelCache()
  const found = await Promise.all(files.map((file) => cache.match(pinnedFileCacheKey(file))))
  return found.every((entry) => entry !== undefined)
}

/** Downloads the files that the cache lacks, one after the other. A file without a known checksum is never fetched. */
export async function downloadFiles(
  downloads: readonly ModelDownload[],
  signal: AbortSignal,
  onProgress: (progress: DownloadProgress) => void,
): Promise<void> {
  const unchecked = downloads.find(({ file }) => file.sha256 === null)
  if (unchecked) throw new Error(`${unchecked.file.path}: has no checksum`)
  const cache = await openModelCache()
  const cached = await Promise.all(downloads.map(({ file }) => cache.match(pinnedFileCacheKey(file))))
  const missing = downloads.filter((_, index) => cached[index] === undefined)
  const total = missing.reduce((sum, { file }) => sum + file.bytes, 0)
  let loaded = 0
  let lastTold = -1
  for (const { file, address } of missing) {
    try {
      await fetchVerifiedFile(cache, address, file, signal, (count) => {
        loaded += count
        const percent = Math.min(100, Math.floor((loaded / total) * 100))
        if (percent === lastTold) return
        lastTold = percent
        onProgress({ file: file.path, loaded, total, percent })
      })
    } catch (err) {
      signal.throwIfAborted()
      throw new ModelDownloadError(findReason(err), err)
    }
  }
}

function findReason(err: unknown): DownloadFailure {
  const { name, message } = err as Error
  if (name === 'QuotaExceededError') return 'no-space'
  return name === 'TypeError' || /: HTTP \d+$/.test(message) ? 'unreachable' : 'wrong-content'
}

/** Reads an installed file from the cache; nothing is downloaded. */
export async function readModelFile(file: PinnedFile): Promise<Uint8Array<ArrayBuffer>> {
  const entry = await (await openModelCache()).match(pinnedFileCacheKey(file))
  if (!entry) throw new Error(`${file.path}: not installed`)
  return new Uint8Array(await entry.arrayBuffer())
}

/** Deletes files from the cache, except those that the `needed` models share with them. */
export async function deleteModelFiles(files: readonly PinnedFile[], needed: readonly PinnedFile[]): Promise<void> {
  const kept = new Set(needed.map(({ sha256 }) => sha256))
  const cache = await openModelCache()
  await Promise.all(
    files.filter(({ sha256 }) => !kept.has(sha256)).map((file) => cache.delete(pinnedFileCacheKey(file))),
  )
}
