import { EOL } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord } from '#common/json/read.ts'
import { toSafeReportValue } from '#backend/foundation/crash-privacy/safe-value.ts'
import { createLogFile } from './log-file.ts'
import { logLevels, type LogFields, type LogFileProbe, type LogLevel, type ScopedLogger } from './logger.ts'
import { createScopedLogger } from './scoped-logger.ts'

export interface LogConfig {
  /** An absolute path. */
  filePath: string
  level: LogLevel
  mirrorConsoleLevel: LogLevel | false
  /** The build that writes the lines, such as a release or a development build. */
  channel: string
  version: string
}

export interface LogMessage {
  level: LogLevel
  date: Date
  /** Empty for the root logger. */
  scope: string
  variables: { channel: string; version: string }
  /** The text and the fields, as the caller gave them. */
  data: readonly unknown[]
}

/** Receives each message once, before it is written and with the caller's own values. */
export type LogMessageHook = (message: LogMessage) => void

export interface Log {
  /** The root logger; services get its children. */
  logger: ScopedLogger
  readonly addMessageHook: (hook: LogMessageHook) => () => void
}

const flushPollMs = 10
const clearFlushMs = 200

/** Called once at start-up, before anything logs. */
export function configureLogFile(config: LogConfig, probe: LogFileProbe): Log {
  const { filePath, channel, version } = config
  const file = createLogFile(filePath)
  const hooks = new Set<LogMessageHook>()

  function write(level: LogLevel, scope: string, text: string, fields: LogFields) {
    const message: LogMessage = {
      level,
      date: new Date(),
      scope,
      variables: { channel, version },
      data: [text, fields],
    }
    for (const hook of hooks) {
      try {
        hook(message)
      } catch {
        // Logging never fails its caller, and the log is the one place that can't report to the log.
      }
    }
    const toFile = probe.writable && passes(level, config.level)
    const toConsole = passes(level, config.mirrorConsoleLevel)
    if (!toFile && !toConsole) return
    const line = formatLogLine(message.data.map(toSafeReportValue), message)
    // An error may be the last thing that this process does.
    if (toFile && level === 'error') file.appendNow(line + EOL)
    else if (toFile) file.append(line + EOL)
    if (toConsole) console[level](line)
  }

  async function flush(maxWaitMs = 500) {
    const deadline = Date.now() + maxWaitMs
    while (file.isWriting() && Date.now() < deadline) await sleep(flushPollMs)
  }

  const logger = createScopedLogger({
    write,
    flush,
    diagnostics: () => probe,
    getLogPath: () => filePath,
    async clear() {
      if (!probe.writable) return
      await flush(clearFlushMs)
      file.clear()
      logger.info('log cleared by user', { reason: 'manual' })
    },
  })

  return {
    logger,
    addMessageHook(hook) {
      hooks.add(hook)
      return () => void hooks.delete(hook)
    },
  }
}

const passes = (level: LogLevel, lowest: LogLevel | false) =>
  lowest !== false && logLevels.indexOf(level) <= logLevels.indexOf(lowest)

/** One line without its end: time, level, scope, text and fields. The data must be safe to write already. */
export function formatLogLine(
  [text, fields]: readonly unknown[],
  { date, level, scope, variables }: Omit<LogMessage, 'data'>,
): string {
  const { channel, version } = variables
  const own = isRecord(fields) ? fields : {}
  // What the line itself tells wins, such as the version of an update.
  const all = { ...own, ...(channel && { channel }), ...(version && { version }), ...own }
  return [
    `[${date.toISOString()}]`,
    `[${level}]`,
    ...(scope ? [`[${scope}]`] : []),
    // A line break in a text would let it pass for a line of its own.
    typeof text === 'string' ? text.replace(/\r\n|[\r\n]/g, '\\n') : '',
    ...(Object.keys(all).length > 0 ? [JSON.stringify(all, bigIntAsText)] : []),
  ].join(' ')
}

const bigIntAsText = (_name: string, value: unknown) => (typeof value === 'bigint' ? String(value) : value)
