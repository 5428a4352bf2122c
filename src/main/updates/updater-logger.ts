/*
 * Adapts a scoped logger to four methods that take a message of any kind plus loose details. The
 * message becomes text through errorMessage, the details travel together in one field, and
 * isExpectedFailure decides whether an error is written as a warning.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { isExpectedFailure } from '#backend/foundation/crash-privacy/expected-errors.ts'
import type { LogFields, ScopedLogger } from '#backend/foundation/logging/logger.ts'

type Write = (message: unknown, ...details: unknown[]) => void

/** Takes what the updater tells of its work, in whatever form. Only failures that somebody could mend count as errors. */
export function createUpdaterLogger(logger: ScopedLogger): Record<'debug' | 'info' | 'warn' | 'error', Write> {
  const fieldsOf = (details: unknown[]): LogFields => (details.length > 0 ? { details } : {})
  const writeAs =
    (level: 'debug' | 'info' | 'warn'): Write =>
    (message, ...details) =>
      logger[level](errorMessage(message), fieldsOf(details))
  return {
    debug: writeAs('debug'),
    info: writeAs('info'),
    warn: writeAs('warn'),
    error(message, ...details) {
      // Spreading false adds nothing, so err appears only for a real Error, and details only when
      // some were given.
      const fields = { ...fieldsOf(details), ...(message instanceof Error && { err: message }) }
      logger[isExpectedFailure(message) ? 'warn' : 'error'](errorMessage(message), fields)
    },
  }
}
