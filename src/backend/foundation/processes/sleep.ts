/** The longest delay of one timer. Node holds delays in 32 bits, and a longer one would fire at once. */
const longestTimerMs = 2 ** 31 - 1

export const timerDelay = (ms: number) => Math.min(ms, longestTimerMs)

export function abortError(signal: AbortSignal): unknown {
  return signal.reason ?? new DOMException('Aborted', 'AbortError')
}

/** A delay that `signal` cuts short: quietly, or with the signal's reason when `onAbort` is "reject". */
export function sleep(
  ms: number,
  { signal, onAbort }: { signal?: AbortSignal; onAbort?: 'resolve' | 'reject' } = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer)
      if (signal && onAbort === 'reject') reject(abortError(signal))
      else resolve()
    }
    let timer: NodeJS.Timeout | undefined
    if (signal?.aborted) return abort()
    if (ms <= 0) return resolve()
    timer = setTimeout(() => {
      signal?.removeEventListener('abort', abort)
      resolve()
    }, timerDelay(ms))
    signal?.addEventListener('abort', abort, { once: true })
  })
}
