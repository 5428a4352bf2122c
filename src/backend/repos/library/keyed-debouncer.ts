/**
 * Keeps one timer per key and restarts it at each notice, so a burst ends in a single emit, once
 * it falls quiet or reaches its longest wait.
 */
export interface KeyedDebouncer {
  notify(key: string): void
  cancel(key: string): void
  dispose(): void
}

interface Options {
  emit: (key: string) => void
  debounceMs?: number
  /** Counted from a burst's first notice. */
  maxWaitMs?: number
}

/** Emits a key once for each burst of notices. */
export function createKeyedDebouncer({ emit, debounceMs = 300, maxWaitMs = 2000 }: Options): KeyedDebouncer {
  const bursts = new Map<string, { firstAt: number; timer: NodeJS.Timeout }>()
  let disposed = false

  function cancel(key: string) {
    clearTimeout(bursts.get(key)?.timer)
    bursts.delete(key)
  }

  return {
    cancel,
    notify(key) {
      if (disposed) return
      const firstAt = bursts.get(key)?.firstAt ?? Date.now()
      // This also drops the entry, so `firstAt` has to be read before it.
      cancel(key)
      // With the defaults, a notice 1900 ms into a burst waits 100 ms instead of 300.
      const delayMs = Math.max(0, Math.min(debounceMs, firstAt + maxWaitMs - Date.now()))
      const timer = setTimeout(() => {
        bursts.delete(key)
        emit(key)
      }, delayMs).unref()
      bursts.set(key, { firstAt, timer })
    },
    dispose() {
      disposed = true
      for (const key of bursts.keys()) cancel(key)
    },
  }
}
