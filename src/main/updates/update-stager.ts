import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Updater } from '#platform/updater/updater.ts'

/** Makes a downloaded update ready, so that installing it takes no time. */
export interface UpdateStager {
  /** Never fails: an error is an answer. */
  stage(file: string, version: string): Promise<'staged' | 'stopped' | Error>
  /** Ends the work on every version but this one. */
  stop(reason: string, version?: string): void
}

export function createUpdateStager(updater: Pick<Updater, 'stage'>, logger: ScopedLogger): UpdateStager {
  let current: { version: string; controller: AbortController } | null = null
  return {
    async stage(_file, version) {
      const controller = new AbortController()
      current = { version, controller }
      try {
        await updater.stage(controller.signal)
        return 'staged'
      } catch (err) {
        if (controller.signal.aborted) return 'stopped'
        logger.warn('update not staged', { version, err })
        return err instanceof Error ? err : new Error(errorMessage(err))
      }
    },
    stop(reason, version) {
      if (!current || current.version === version) return
      logger.debug('staging stopped', { reason, version: current.version })
      current.controller.abort(new Error(reason))
    },
  }
}
