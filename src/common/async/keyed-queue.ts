/** Keeps at most one running job per key; later jobs for the same key wait their turn. */
export interface KeyedQueue {
  run<T>(key: string, job: () => T | Promise<T>): Promise<T>
}

export function createKeyedQueue(): KeyedQueue {
  const tails = new Map<string, Promise<void>>()

  return {
    run(key, job) {
      const result = (tails.get(key) ?? Promise.resolve()).then(job)
      const forget = () => {
        if (tails.get(key) === tail) tails.delete(key)
      }
      // A failed job must not poison the ones behind it, so the tail swallows what the caller still sees.
      const tail = result.then(forget, forget)
      tails.set(key, tail)
      return result
    },
  }
}
