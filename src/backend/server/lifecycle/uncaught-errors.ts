import { inspect } from 'node:util'
import { isCancellation } from '#common/async/cancellation.ts'
import { isTransientNetworkError } from '#backend/foundation/crash-privacy/expected-errors.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/**
 * Logs errors that nobody caught, and keeps the process running. One event loop serves every window and every agent, so
 * one fault must not end them all.
 */
export function installUncaughtErrorFilter(logger: ScopedLogger): void {
  const log = (kind: 'uncaughtException' | 'unhandledRejection', thrown: unknown) => {
    const isRejection = kind === 'unhandledRejection'
    if (isRejection && isCancellation(thrown)) {
      const reason = thrown instanceof Error ? thrown.name : typeof thrown
      logger.child('git').debug('swallowed benign git cancellation (unhandledRejection)', { reason })
    } else if (isRejection && isTransientNetworkError(thrown)) {
      const reason = thrown instanceof Error ? thrown.message : typeof thrown
      logger.child('net').debug('swallowed transient network error (unhandledRejection)', { reason })
    } else {
      const err = thrown instanceof Error ? thrown : new Error(`${kind}: ${inspect(thrown)}`)
      logger.error(`uncontrolled exception (${kind}): not exiting, surface bug at source`, { err })
    }
  }
  for (const kind of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(kind, (thrown: unknown) => {
      try {
        log(kind, thrown)
      } catch {
        // A handler that throws ends the process after all.
      }
    })
  }
}
