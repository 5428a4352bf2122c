import { LruCache } from '#common/collections/lru-cache.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { isDueAt, isPaced } from './pacing.ts'

interface Entry<Answer> {
  inFlight: Map<string | undefined, Promise<Answer>>
  kept?: { cursor: string | undefined; readAt: number; result: Answer; degraded: boolean; answers: boolean }
  newestSettled: number
}

/** Serves a page of a paced provider from its last answer until the provider is due. `reset` follows a change of connection. */
export function createPacedPageReads<Answer>(
  tests: Record<'throttled' | 'keepable' | 'degraded', (answer: Answer) => boolean>,
) {
  const entries = new LruCache<string, Entry<Answer>>({ maxEntries: 200 })
  let order = 0

  function keep(entry: Entry<Answer>, cursor: string | undefined, readAt: number, result: Answer) {
    const replaced = entry.kept?.cursor === cursor ? entry.kept : undefined
    if (tests.throttled(result)) entry.kept = { cursor, readAt, result, degraded: false, answers: true }
    else if (tests.keepable(result)) {
      const degraded = tests.degraded(result)
      entry.kept = { cursor, readAt, result, degraded, answers: !degraded || replaced?.degraded === true }
    } else if (replaced) entry.kept = undefined
  }

  return {
    async read(
      { slot, page, cursor }: { slot: string; page: number; cursor?: string },
      providerId: ProviderId,
      force: boolean,
      load: () => Promise<Answer>,
    ): Promise<Answer> {
      if (!isPaced(providerId)) return load()
      const key = JSON.stringify([slot, page])
      const entry: Entry<Answer> = entries.get(key) ?? { inFlight: new Map(), newestSettled: 0 }
      entries.set(key, entry)
      const [readAt, started] = [Date.now(), ++order]
      const { kept, inFlight } = entry
      if (!force && kept?.answers && kept.cursor === cursor && !isDueAt(providerId, kept.readAt, readAt))
        return kept.result
      const running = !force && inFlight.get(cursor)
      if (running) return running

      const reading = load()
      inFlight.set(cursor, reading)
      try {
        const result = await reading
        if (started > entry.newestSettled) {
          entry.newestSettled = started
          keep(entry, cursor, readAt, result)
        }
        return result
      } finally {
        if (inFlight.get(cursor) === reading) inFlight.delete(cursor)
      }
    },
    reset: (): void => entries.clear(),
  }
}
