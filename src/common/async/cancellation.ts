const brand = Symbol.for('CancellationError')
const cancelledText = 'Operation cancelled'

/** The one error of an operation that was given up. Handlers that swallow failures let it pass. */
export class CancellationError extends Error {
  override readonly name = 'CancellationError'
  readonly original: Error | undefined
  /** `timeout` is worth another try, `aborted` is final. */
  readonly reason: string | undefined
  /** Marks the class. Unlike `instanceof`, it also recognises the errors of a second copy of this module. */
  readonly [brand] = true
  readonly _cancellationErrorBrand = true

  constructor(original?: Error, reason?: string) {
    const cause = original?.message
    super(cause === undefined ? cancelledText : cause.startsWith(cancelledText) ? cause : `${cancelledText}; ${cause}`)
    this.original = original
    this.reason = reason
  }
}

/** Recognises a cancellation, also by the platform's own abort error. */
export function isCancellation(err: unknown): boolean {
  return err instanceof Error && (brand in err || err.name === 'CancellationError' || err.name === 'AbortError')
}

/** For the `catch` of something that can be done without: swallows every failure but a cancellation. */
export const unlessCancelled =
  (signal?: AbortSignal) =>
  (err: unknown): undefined => {
    if (isCancellation(err) || signal?.aborted) throw err
    return undefined
  }

export function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new CancellationError()
}

export const toError = (thrown: unknown): Error => (thrown instanceof Error ? thrown : new Error(String(thrown)))

/** Ends the wait, not the work. Without a signal it answers the promise itself. */
export function rejectOnAbort<T>(promise: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return promise
  return new Promise((resolve, reject) => {
    const abort = () => reject(new CancellationError())
    if (signal.aborted) abort()
    else signal.addEventListener('abort', abort, { once: true })
    // Also after an abort, so that a late failure of the work is not an unhandled rejection.
    void promise
      .then(resolve, (err: unknown) => reject(toError(err)))
      .finally(() => signal.removeEventListener('abort', abort))
  })
}

/** Fails with the reason `timeout`, and aborts the controller with the same error. */
export function withTimeout<T>(promise: Promise<T>, ms: number, controller?: AbortController): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      const err = new CancellationError(new Error(`Timed out after ${ms}ms`), 'timeout')
      reject(err)
      controller?.abort(err)
    }, ms)
    // A page's timer is a number.
    if (typeof timer === 'object') timer.unref()
    void promise.then(resolve, (err: unknown) => reject(toError(err))).finally(() => clearTimeout(timer))
  })
}

/** Answers nothing once the time is over. */
export function waitWithTimeout<T>(promise: Promise<T>, ms: number): Promise<T | undefined> {
  const expiry = new AbortController()
  return withTimeout(promise, ms, expiry).catch((err: unknown) => {
    if (!expiry.signal.aborted) throw err
    return undefined
  })
}
