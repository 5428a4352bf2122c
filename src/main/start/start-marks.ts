import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Named moments of the start. */
export interface StartMarks {
  mark: (name: string) => void
  /** Writes what was marked so far, for a step that may hang. */
  flushMarks: () => Promise<void>
}

export function createStartMarks(logger: ScopedLogger): StartMarks {
  let marks: Record<string, number> = {}
  return {
    mark: (name) => void (marks[name] = Math.round(performance.now())),
    async flushMarks() {
      if (Object.keys(marks).length === 0) return
      // Milliseconds since this process began.
      logger.info('start-up marks', marks)
      marks = {}
      await logger.flush()
    },
  }
}
