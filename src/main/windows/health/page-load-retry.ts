/**
 * Retries failed loads per key, with at most one waiting timer each and a count that picks the
 * next delay. A `failed` call joins the waiting timer, gives up or starts the next wait. Only
 * `cancel` resets the count, so it must be called once a load succeeds.
 */
export interface PageLoadRetryOptions<Key, Info> {
  /** Asked again right before each retry: the page may have been given up for another one meanwhile. */
  isCurrent: (key: Key, info: Info) => boolean
  retry: (key: Key, info: Info) => void
  onExhausted: (key: Key, info: Info) => void
  delaysMs?: readonly number[]
}

/** Loads a page that failed again, a few times and ever later. */
export interface PageLoadRetry<Key, Info> {
  failed(key: Key, info: Info): 'coalesced' | 'dropped' | 'exhausted' | 'retrying'
  cancel: (key: Key) => void
}

const defaultDelaysMs = [250, 500, 1_000, 2_000, 4_000]

export function pageLoadRetry<Key, Info>(options: PageLoadRetryOptions<Key, Info>): PageLoadRetry<Key, Info> {
  const { isCurrent, retry, onExhausted, delaysMs = defaultDelaysMs } = options
  const states = new Map<Key, { retries: number; latest: Info; timer?: NodeJS.Timeout }>()
  const cancel = (key: Key) => {
    clearTimeout(states.get(key)?.timer)
    states.delete(key)
  }

  return {
    cancel,
    failed(key, info) {
      const state = states.get(key) ?? { retries: 0, latest: info }
      state.latest = info
      if (state.timer) return 'coalesced'
      if (!isCurrent(key, info)) {
        cancel(key)
        return 'dropped'
      }
      const delayMs = delaysMs[state.retries]
      // With the default delays the sixth failure in a row finds `retries` at 5, past the end, and
      // gives up.
      if (delayMs === undefined) {
        cancel(key)
        onExhausted(key, info)
        return 'exhausted'
      }
      state.timer = setTimeout(() => {
        const { latest } = state
        if (!isCurrent(key, latest)) return cancel(key)
        // The new entry carries no timer, so a failure that `retry` brings about starts the next
        // wait instead of being coalesced.
        states.set(key, { retries: state.retries + 1, latest })
        retry(key, latest)
      }, delayMs)
      states.set(key, state)
      return 'retrying'
    },
  }
}
