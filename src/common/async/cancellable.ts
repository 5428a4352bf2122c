import { toError } from './cancellation.ts'

export class PromiseCancelledError<T = unknown> extends Error {
  override readonly name = 'PromiseCancelledError'
  /** The work, which goes on. */
  readonly promise: Promise<T>

  constructor(promise: Promise<T>, message: string) {
    super(message)
    this.promise = promise
  }
}

type CancelCause = 'cancelled' | 'timedout'

export interface CancellableOptions<T> {
  cancelMessage?: string
  /** Decides in place of the error; when it does neither, the promise's own outcome stands. */
  onDidCancel?: (resolve: (value: T | PromiseLike<T>) => void, reject: (err: unknown) => void, why: CancelCause) => void
}

/** A wait that ends early. `timeout` is milliseconds, or a signal that stands for a time limit. */
export function cancellable<T>(
  promise: Promise<T>,
  timeout?: number | AbortSignal,
  signal?: AbortSignal,
  { cancelMessage, onDidCancel }: CancellableOptions<T> = {},
): Promise<T> {
  if (timeout === undefined && !signal) return promise

  return new Promise((resolve, reject) => {
    const listening = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    const stopListening = () => {
      listening.abort()
      clearTimeout(timer)
    }
    const cancel = (why: CancelCause) => {
      stopListening()
      if (onDidCancel) return onDidCancel(resolve, reject, why)
      reject(new PromiseCancelledError(promise, cancelMessage ?? (why === 'cancelled' ? 'CANCELLED' : 'TIMED OUT')))
    }
    const cancelOn = (source: AbortSignal | number | undefined, why: CancelCause) => {
      if (source === undefined || listening.signal.aborted) return
      if (typeof source === 'number') timer = setTimeout(() => cancel(why), source)
      else if (source.aborted) cancel(why)
      else source.addEventListener('abort', () => cancel(why), { signal: listening.signal })
    }

    cancelOn(signal, 'cancelled')
    cancelOn(timeout, 'timedout')
    void promise.then(resolve, (err: unknown) => reject(toError(err))).finally(stopListening)
  })
}
