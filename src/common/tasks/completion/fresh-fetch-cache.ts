export interface FreshFetchCache {
  /** The key was just fetched by other means. */
  note(key: string): void
  /** `fresh`: it was fetched a moment ago, and `run` was not called. */
  fetch(key: string, run: () => Promise<unknown>): Promise<'fresh' | 'fetched'>
}

export const freshFetchWindowMs = 5_000

/** Keeps fetches that pass every other cache from running twice in a row for one key. */
export function createFreshFetchCache(maxEntries: number, now: () => number): FreshFetchCache {
  const fetchedAt = new Map<string, number>()
  const inFlight = new Map<string, Promise<unknown>>()

  function note(key: string): void {
    fetchedAt.delete(key)
    fetchedAt.set(key, now())
    if (fetchedAt.size > maxEntries) fetchedAt.delete(fetchedAt.keys().next().value!)
  }

  return {
    note,
    async fetch(key, run) {
      let running = inFlight.get(key)
      if (!running) {
        if (now() - (fetchedAt.get(key) ?? -Infinity) < freshFetchWindowMs) return 'fresh'
        running = run()
          .then(() => note(key))
          .finally(() => inFlight.delete(key))
        inFlight.set(key, running)
      }
      await running
      return 'fetched'
    },
  }
}
