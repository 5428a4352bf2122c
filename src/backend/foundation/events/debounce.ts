export interface DebounceOptions<Args> {
  /** When to call within a burst: at its first call, after its last, or both. */
  edges?: 'leading' | 'trailing' | 'both'
  /** A burst that goes on calls at least this often. */
  maxWait?: number
  /** Ends the debounced function for good; what waits is dropped. */
  cancellation?: AbortSignal
  /** Joins the arguments that wait with those of a new call; without it the new ones replace them. */
  aggregator?: (pending: Args, next: Args) => Args
}

export interface Debounced<This, Args extends unknown[], Result> {
  /** Answers the last result, if there was one. */
  (this: This, ...args: Args): Result | undefined
  /** Drops what waits. */
  cancel(): void
  /** Runs what waits at once. */
  flush(): Result | undefined
  pending(): boolean
}

/** Calls `fn` once for a burst of calls, when `waitMs` have passed without another one. */
export function debounce<This, Args extends unknown[], Result>(
  fn: (this: This, ...args: Args) => Result,
  waitMs: number,
  { edges = 'trailing', maxWait, cancellation, aggregator }: DebounceOptions<Args> = {},
): Debounced<This, Args, Result> {
  const leading = edges !== 'trailing'
  const trailing = edges !== 'leading'
  let waiting: { receiver: This; args: Args } | undefined
  let lastCallAt: number | undefined
  /** When `fn` was last called in this burst; 0: not yet. */
  let lastInvokeAt = 0
  let lastResult: Result | undefined
  let waitTimer: NodeJS.Timeout | undefined
  let maxWaitTimer: NodeJS.Timeout | undefined

  function invoke(): Result | undefined {
    if (!waiting) return undefined
    const { receiver, args } = waiting
    waiting = undefined
    lastInvokeAt = Date.now()
    lastResult = fn.apply(receiver, args)
    return lastResult
  }

  function disarm() {
    clearTimeout(waitTimer)
    clearTimeout(maxWaitTimer)
    waitTimer = maxWaitTimer = undefined
  }

  function reset() {
    disarm()
    waiting = undefined
    lastCallAt = undefined
    lastInvokeAt = 0
  }

  /** The burst is over before `fn` runs, so that a call out of `fn` begins the next one. */
  function endBurst() {
    const last = trailing ? waiting : undefined
    reset()
    if (last) lastResult = fn.apply(last.receiver, last.args)
  }

  function onWaitOver() {
    const now = Date.now()
    const sinceCall = now - (lastCallAt ?? -Infinity)
    // A clock that was set back makes the time since the last call negative.
    const due = sinceCall >= waitMs || sinceCall < 0 || (maxWait !== undefined && now - lastInvokeAt >= maxWait)
    if (due) endBurst()
    else waitTimer = setTimeout(onWaitOver, waitMs - sinceCall)
  }

  function onMaxWaitOver() {
    maxWaitTimer = undefined
    lastInvokeAt = Date.now()
    if (trailing) invoke()
  }

  function schedule() {
    const now = Date.now()
    clearTimeout(waitTimer)
    lastCallAt = now
    waitTimer = setTimeout(onWaitOver, waitMs)
    if (maxWait === undefined || maxWaitTimer) return
    lastInvokeAt ||= now
    const remaining = maxWait - (now - lastInvokeAt)
    if (remaining > 0) maxWaitTimer = setTimeout(onMaxWaitOver, remaining)
    else endBurst()
  }

  function debounced(this: This, ...args: Args): Result | undefined {
    if (cancellation?.aborted) return undefined
    if (aggregator && waiting) waiting.args = aggregator(waiting.args, args)
    else waiting = { receiver: this, args }
    const beginsBurst = !waitTimer && !maxWaitTimer
    schedule()
    return leading && beginsBurst ? invoke() : lastResult
  }

  cancellation?.addEventListener('abort', reset, { once: true })

  return Object.assign(debounced, {
    cancel: reset,
    flush() {
      disarm()
      const result = invoke()
      // The next call begins a burst, whose longest wait counts from then.
      lastInvokeAt = 0
      return result
    },
    pending: () => waitTimer !== undefined || maxWaitTimer !== undefined,
  })
}
