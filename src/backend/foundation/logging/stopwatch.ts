import { Logger, startLogScope, type LogScope, type ScopeLogLevel } from './log-scope.ts'

export interface StopwatchMessage {
  message?: string
  /** Text that stands behind the elapsed time. */
  suffix?: string
}

export interface StopwatchOptions {
  /** What the entry line says. `false` and `onlyExit` leave that line out. */
  log?: boolean | (StopwatchMessage & { level?: ScopeLogLevel; onlyExit?: boolean })
  provider?: Pick<typeof Logger, 'enabled' | 'log'>
  scopeLabel?: string
}

/** Work that takes longer than this is logged as a warning. */
const slowMs = 250

/** A log scope that times an operation and reports it when it ends. */
export class Stopwatch implements Disposable {
  readonly logScope: LogScope | undefined
  readonly logLevel: ScopeLogLevel
  readonly logProvider: NonNullable<StopwatchOptions['provider']>
  #startTime = performance.now()
  #stopped = false

  constructor(scope: string | LogScope | undefined, options: StopwatchOptions = {}, ...values: unknown[]) {
    const { log = true, provider = Logger, scopeLabel } = options
    const start = typeof log === 'boolean' ? { onlyExit: !log } : log
    this.logScope = typeof scope === 'object' ? scope : startLogScope(scope ?? '', undefined, { scopeLabel })
    this.logLevel = start.level ?? 'debug'
    this.logProvider = provider
    if (!start.onlyExit) this.#write(this.logLevel, `${start.message ?? ''}${start.suffix ?? ''}`, values)
  }

  get startTime(): number {
    return this.#startTime
  }

  /** Whole milliseconds since the start or the last restart. */
  elapsed(): number {
    return Math.floor(performance.now() - this.#startTime)
  }

  log({ message = '', suffix = '' }: StopwatchMessage = {}): void {
    this.#write(this.logLevel, message + suffix)
  }

  restart({ message, suffix = '' }: StopwatchMessage = {}): void {
    const elapsed = this.elapsed()
    this.#write(elapsed > slowMs ? 'warn' : this.logLevel, `${message ? `${message} ` : ''}[${elapsed}ms]${suffix}`)
    this.#startTime = performance.now()
    this.#stopped = false
  }

  /** Reports once, however often it is called. */
  stop(message?: StopwatchMessage): void {
    if (this.#stopped) return
    this.restart(message)
    this.#stopped = true
  }

  [Symbol.dispose](): void {
    this.stop()
  }

  /** Writes only when the stopwatch's own level is on: a warning about slow work is for those who asked for timings. */
  #write(level: ScopeLogLevel, text: string, values: unknown[] = []): void {
    if (this.logProvider.enabled(this.logLevel)) this.logProvider.log(level, this.logScope, text, ...values)
  }
}

/** A stopwatch for a `using` declaration. It reports only at its end, and is absent while debug logging is off. */
export function startStopwatch(label: string): Stopwatch | undefined {
  return Logger.enabled('debug') ? new Stopwatch(label, { log: { onlyExit: true } }) : undefined
}
