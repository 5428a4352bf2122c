import { stat } from 'node:fs/promises'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/**
 * Tells a file system that cannot be watched from a folder that is gone, and from a failure that may not happen the
 * next time.
 */
export interface WatchFailures {
  /** Folders whose file systems cannot be watched. */
  readonly unsupportedDirs: ReadonlySet<string>
  logWatchError(label: string, error: unknown): void
  classifyWatchError(label: string, folder: string, error: unknown): 'missing' | 'unsupported' | 'transient'
  isPathMissing(path: string): Promise<boolean>
}

const missingCodes = new Set(['ENOENT', 'ENOTDIR'])
const unsupportedCodes = new Set(['ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'ERR_FEATURE_UNAVAILABLE_ON_PLATFORM'])

const isMissing = (error: unknown) => missingCodes.has(codeOf(error) ?? '')
const isUnsupported = (error: unknown) => unsupportedCodes.has(codeOf(error) ?? '')

export function createWatchFailures(logger: ScopedLogger): WatchFailures {
  const unsupportedDirs = new Set<string>()

  function logWatchError(label: string, err: unknown) {
    if (!isMissing(err)) logger.warn(`${label} failed`, { err })
  }

  return {
    unsupportedDirs,
    logWatchError,
    classifyWatchError(label, folder, err) {
      if (isMissing(err)) return 'missing'
      if (!isUnsupported(err)) {
        logWatchError(label, err)
        return 'transient'
      }
      if (!unsupportedDirs.has(folder)) {
        logger.info(`${label} unsupported on this filesystem; live updates disabled for this path`, { folder, err })
        unsupportedDirs.add(folder)
      }
      return 'unsupported'
    },
    async isPathMissing(path) {
      try {
        await stat(path)
        return false
      } catch (err) {
        logWatchError(`stat on ${path}`, err)
        return isMissing(err)
      }
    },
  }
}
