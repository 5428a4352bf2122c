/*
 * Measures how long reads take and logs each one, whether it succeeds or throws.
 */
import type { LogFields, ScopedLogger } from '#backend/foundation/logging/logger.ts'

export const elapsedMs = (start: number): number => Math.round(performance.now() - start)

/** Logs the duration of reads. */
export function createReadTiming(log: ScopedLogger) {
  const record = (label: string, fields: LogFields) => log.debug('read timing', { label, ...fields })
  return {
    record,
    async timed<Answer>(
      label: string,
      fields: LogFields,
      read: () => Promise<Answer>,
      describe?: (answer: Answer) => LogFields,
    ): Promise<Answer> {
      const start = performance.now()
      // `failed` is assumed until the answer has been described, so an error from `read` or
      // `describe` is logged as such and still reaches the caller.
      let outcome: LogFields = { outcome: 'failed' }
      try {
        const answer = await read()
        outcome = { outcome: 'ok', ...describe?.(answer) }
        return answer
      } finally {
        // The outcome is spread last, so a described field replaces one of the same name.
        record(label, { ...fields, ms: elapsedMs(start), ...outcome })
      }
    },
  }
}

export type ReadTiming = ReturnType<typeof createReadTiming>
