/** Log levels, the most severe first. A log set to a level writes that one and every level before it. */
export const logLevels = ['error', 'warn', 'info', 'debug'] as const
export type LogLevel = (typeof logLevels)[number]

/** Details of a log line. An error goes under `err`. */
export type LogFields = Record<string, unknown>

/** Whether the log file can be written; filled by the start-up code before the log is configured. */
export interface LogFileProbe {
  writable: boolean
  /** Why the file can't be written. */
  reason?: string
}

/**
 * The one logger that every service receives as `logger`. Messages are short lower-case phrases ("fetched"); details go
 * into the fields. Nothing here ever throws into its caller.
 */
export interface ScopedLogger {
  /**
   * The names of the logger and those above it, joined by colons, such as `provider:correlate`. Empty for the root
   * logger.
   */
  readonly scope: string
  error(message: string, fields?: LogFields): void
  warn(message: string, fields?: LogFields): void
  info(message: string, fields?: LogFields): void
  debug(message: string, fields?: LogFields): void
  /** A logger whose scope is this one's, a colon and the name. */
  child(name: string): ScopedLogger
  /** A logger that adds these fields to every line; the fields of a call win. */
  withFields(fields: LogFields): ScopedLogger
  /** Resolves when nothing waits to be written, or after the given time. */
  flush(maxWaitMs?: number): Promise<void>
  diagnostics(): LogFileProbe
  getLogPath(): string
  /** Empties the log and deletes its rotated copy. */
  clear(): Promise<void>
}
