import type { LogFields, LogLevel, ScopedLogger } from '../logger.ts'
import { createScopedLogger } from '../scoped-logger.ts'

export interface RecordedLine {
  level: LogLevel
  scope: string
  message: string
  fields: LogFields
}

/** A logger that keeps its lines in memory. */
export function createRecordingLogger(): { logger: ScopedLogger; lines: RecordedLine[] } {
  const lines: RecordedLine[] = []
  const logger = createScopedLogger({
    write: (level, scope, message, fields) => void lines.push({ level, scope, message, fields }),
    flush: async () => {},
    diagnostics: () => ({ writable: false }),
    getLogPath: () => '',
    clear: async () => void lines.splice(0),
  })
  return { logger, lines }
}
