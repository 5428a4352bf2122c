export interface PageLoadRetryOptions<Key, Info> {
  isCurrent: (key: Key) => boolean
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
  const states = new Map<Key, { retries: number; timer?: NodeJS.Timeout }>()
  const cancel = (key: Key) => {
    clearTimeout(states.get(key)?.timer)
    states.delete(key)
  }

  return {
    cancel,
    failed(key, info) {
      const { retries, timer: pending } = states.get(key) ?? { retries: 0 }
      if (pending) return 'coalesced'
      if (!isCurrent(key)) {
        cancel(key)
        return 'dropped'
      }
      const delayMs = delaysMs[retries]
      if (delayMs === undefined) {
        cancel(key)
        onExhausted(key, info)
        return 'exhausted'
      }
      const timer = setTimeout(() => {
        if (!isCurrent(key)) return cancel(key)
        states.set(key, { retries: retries + 1 })
        retry(key, info)
      }, delayMs)
      states.set(key, { retries, timer })
      return 'retrying'
    },
  }
}
