import type { LogFields, LogLevel, ScopedLogger } from './logger.ts'

/** Where the lines of a family of loggers go. */
export interface LogTarget extends Pick<ScopedLogger, 'flush' | 'diagnostics' | 'getLogPath' | 'clear'> {
  write(level: LogLevel, scope: string, message: string, fields: LogFields): void
}

export function createScopedLogger(target: LogTarget, scope = '', bound: LogFields = {}): ScopedLogger {
  const at = (level: LogLevel) => (message: string, fields?: LogFields) =>
    target.write(level, scope, message, { ...bound, ...fields })
  const { flush, diagnostics, getLogPath, clear } = target

  return {
    scope,
    error: at('error'),
    warn: at('warn'),
    info: at('info'),
    debug: at('debug'),
    child: (name) => createScopedLogger(target, scope ? `${scope}:${name}` : name, bound),
    withFields: (fields) => createScopedLogger(target, scope, { ...bound, ...fields }),
    flush,
    diagnostics,
    getLogPath,
    clear,
  }
}
