import type { LogFields, ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Logs how long operations take that block the event loop, or that others wait for. */
export interface InsightsTiming {
  /** `extra` gives further fields for the log once the operation is over. */
  time<T>(op: string, fn: () => T, extra?: () => LogFields): T
  timeAsync<T>(op: string, fn: () => Promise<T>, extra?: () => LogFields): Promise<T>
}

const slowMs = 50

/** `clock` gives milliseconds. */
export function timeInsightsOp(logger: ScopedLogger, clock = () => performance.now()): InsightsTiming {
  const perf = logger.child('perf')

  function begin(op: string, extra: () => LogFields = () => ({})) {
    const startedAt = clock()
    return (failed: boolean) => {
      const ms = Math.round((clock() - startedAt) * 10) / 10
      const fields = { op, ms, ...(failed && { failed }), ...extra() }
      if (ms >= slowMs) perf.warn('insights op', fields)
      else perf.info('insights op', fields)
    }
  }

  return {
    time(op, fn, extra) {
      const end = begin(op, extra)
      let failed = true
      try {
        const result = fn()
        failed = false
        return result
      } finally {
        end(failed)
      }
    },
    async timeAsync(op, fn, extra) {
      const end = begin(op, extra)
      let failed = true
      try {
        const result = await fn()
        failed = false
        return result
      } finally {
        end(failed)
      }
    },
  }
}
