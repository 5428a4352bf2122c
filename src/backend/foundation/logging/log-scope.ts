import { AsyncLocalStorage } from 'node:async_hooks'
import { errorMessage } from '#common/text/error-message.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { toSafeReportValue } from '#backend/foundation/crash-privacy/safe-value.ts'
import type { ScopedLogger } from './logger.ts'

const scopeLevels = ['error', 'warn', 'info', 'debug', 'trace'] as const
export type ScopeLogLevel = (typeof scopeLevels)[number]

/** Names one operation in the log, below the operation that called it. */
export interface LogScope extends Disposable {
  readonly scopeId: number | string
  readonly prevScopeId: number | string | undefined
  readonly prefix: string
  /** Whether anything was written in this scope or below it. */
  readonly logged: boolean
  enabled(level: ScopeLogLevel): boolean
  trace(message: string, ...values: unknown[]): void
  debug(message: string, ...values: unknown[]): void
  info(message: string, ...values: unknown[]): void
  warn(message: string, ...values: unknown[]): void
  error(err: unknown, message?: string, ...values: unknown[]): void
  markLogged(): void
  /** Drops the first-line callback without running it. */
  exited(): void
  addExitInfo(...details: string[]): void
  setFailed(text: string): void
  getExitInfo(): { details: string | undefined; failed: string | undefined }
}

let target: { logger: ScopedLogger; level: ScopeLogLevel } | undefined

/** Sends the lines of all log scopes to the back end's log, down to `level`. Answers what stops that. */
export function installScopeLogger(logger: ScopedLogger, level: ScopeLogLevel): () => void {
  const installed = (target = { logger, level })
  return () => {
    if (target === installed) target = undefined
  }
}

/** The log of code that no service hands a logger, such as parsers and API clients. Off until one is installed. */
export const Logger = {
  enabled: (level: ScopeLogLevel = 'error'): boolean =>
    target !== undefined && scopeLevels.indexOf(level) <= scopeLevels.indexOf(target.level),

  log(level: ScopeLogLevel, scope: LogScope | undefined, message: string, ...values: unknown[]): void {
    write(level, scope, message, values)
  },
  info: (message: string): void => write('info', undefined, message, []),
  warn: (message: string): void => write('warn', undefined, message, []),
  error: (err: unknown, message?: string): void => write('error', undefined, message ?? errorMessage(err), [], err),
}

function write(level: ScopeLogLevel, scope: LogScope | undefined, message: string, values: unknown[], err?: unknown) {
  if (!Logger.enabled(level)) return
  scope?.markLogged()
  target?.logger[level === 'trace' ? 'debug' : level]([scope?.prefix, message].filter(Boolean).join(' '), {
    ...(values.length > 0 && { values }),
    ...(err !== undefined && { err }),
  })
}

/** `onFirstLine` lets a scope write its entry line late, only when something inside it is logged. */
export function createLogScope(
  scopeId: number | string,
  prevScopeId: number | string | undefined,
  prefix: string | (() => string),
  parent?: LogScope,
  onFirstLine?: () => void,
): LogScope {
  const details: string[] = []
  let failed: string | undefined
  let logged = false
  const at =
    (level: ScopeLogLevel) =>
    (message: string, ...values: unknown[]) =>
      write(level, scope, message, values)

  const scope: LogScope = {
    scopeId,
    prevScopeId,
    get prefix() {
      return typeof prefix === 'string' ? prefix : prefix()
    },
    get logged() {
      return logged
    },
    enabled: Logger.enabled,
    trace: at('trace'),
    debug: at('debug'),
    info: at('info'),
    warn: at('warn'),
    error: (err, message, ...values) => write('error', scope, message ?? errorMessage(err), values, err),
    markLogged() {
      if (logged) return
      logged = true
      parent?.markLogged()
      const callback = onFirstLine
      onFirstLine = undefined
      callback?.()
    },
    exited: () => void (onFirstLine = undefined),
    addExitInfo: (...texts) => void details.push(...texts),
    setFailed: (text) => void (failed = text),
    getExitInfo: () => ({ details: details.length > 0 ? ` \u2022 ${details.join(', ')}` : undefined, failed }),
    [Symbol.dispose]: () => scope.exited(),
  }
  return scope
}

export interface ScopeLogOptions {
  /** The level of the entry and exit lines; `debug` by default. */
  level?: Exclude<ScopeLogLevel, 'error'>
  /** The text of the entry line. */
  message?: string
  onlyExit?: boolean
}

export interface ScopeOptions {
  /** False: the scope stands by itself instead of below the current one. */
  scope?: boolean
  scopeLabel?: string
}

const currentScope = new AsyncLocalStorage<LogScope>()
let lastScopeId = 0

/** The scope of the innermost `withLogScope` that this code runs in. */
export const getLogScope = (): LogScope | undefined => currentScope.getStore()

/**
 * Opens a scope for a `using` declaration. With log options, disposing it writes an exit line with the elapsed time.
 */
export function startLogScope(
  name: string,
  log?: ScopeLogOptions,
  { scope: nests = true, scopeLabel }: ScopeOptions = {},
): LogScope | undefined {
  if (!Logger.enabled()) return undefined
  const parent = nests ? getLogScope() : undefined
  const id = ++lastScopeId
  const prefix = () => `[${[scopeLabel, parent ? `${parent.scopeId}→${id}` : id].filter(Boolean).join(' ')}] ${name}`
  const scope = createLogScope(id, parent?.scopeId, prefix, parent)
  if (!log) return scope

  const { level = 'debug', message = '', onlyExit } = log
  const startedAt = performance.now()
  let disposed = false
  if (!onlyExit) scope[level](message)
  scope[Symbol.dispose] = () => {
    if (disposed) return
    disposed = true
    const { details = '', failed } = scope.getExitInfo()
    const line = `${failed ?? 'completed'}${details} [${Math.round(performance.now() - startedAt)}ms]`
    write(failed === undefined ? level : 'error', scope, line, [])
    scope.exited()
  }
  return scope
}

/** Runs the operation in a new scope, which `getLogScope` answers inside it and which closes when it settles. */
export async function withLogScope<T>(
  name: string,
  operation: (scope: LogScope | undefined) => T | Promise<T>,
  log?: ScopeLogOptions,
  options?: ScopeOptions,
): Promise<T> {
  const scope = startLogScope(name, log, options)
  if (!scope) return operation(undefined)
  try {
    return await currentScope.run(scope, operation, scope)
  } catch (err) {
    if (isCancellation(err)) scope.addExitInfo('cancelled')
    else if (scope.getExitInfo().failed === undefined) scope.setFailed(`failed: ${errorMessage(err)}`)
    throw err
  } finally {
    scope[Symbol.dispose]()
  }
}

/** False: no arguments are logged. A function picks and names those that are. */
export type LoggedArguments<A extends unknown[]> = boolean | ((...args: A) => false | Record<string, unknown>)

/** The arguments as `name=value, …`, with secrets masked. @uncalled */
export function formatLogArguments<A extends unknown[]>(
  option: LoggedArguments<A> | undefined,
  args: A,
  parameterNames: readonly string[],
): string | undefined {
  if (option === false || args.length === 0) return undefined
  const pairs: [string | undefined, unknown][] =
    typeof option === 'function'
      ? Object.entries(option(...args) || {})
      : args.map((value, index) => [parameterNames[index], value])
  const texts = pairs.map(([name, value]) => (name ? `${name}=${toLoggable(value, name)}` : toLoggable(value, 'value')))
  return texts.join(', ') || undefined
}

/** Masks one argument. It goes through a record, since the name decides what is masked. */
function toLoggable(value: unknown, name: string): string {
  const safe = (toSafeReportValue({ [name]: value }) as Record<string, unknown>)[name]
  if (typeof safe === 'string') return safe
  return JSON.stringify(safe, (_name, part: unknown) => (typeof part === 'bigint' ? String(part) : part)) ?? 'undefined'
}

/**
 * The names of a function's parameters, without their default values. A destructured parameter has the empty name.
 * @uncalled
 */
export function getParameterNames(operation: unknown): string[] {
  if (typeof operation !== 'function') throw new Error('Not supported')
  const source = String(operation).replace(/\/\*.*?\*\/|\/\/[^\n]*|(["'`])(?:\\.|(?!\1).)*\1/gs, '')
  const bare = /^(?:async\s+)?([\w$]+)\s*=>/.exec(source)?.[1]
  if (bare) return [bare]

  const parameters = ['']
  let depth = 0
  for (const character of source.slice(source.indexOf('(') + 1)) {
    if ('([{'.includes(character)) depth++
    else if (')]}'.includes(character) && depth-- === 0) break
    if (character === ',' && depth === 0) parameters.push('')
    else parameters[parameters.length - 1] += character
  }
  return parameters.filter((text) => text.trim()).map((text) => /^\s*(?:\.\.\.)?([\w$]*)/.exec(text)?.[1] ?? '')
}
