/*
 * Puts a paced provider's page reads behind two shortcuts: an answer kept from an earlier read,
 * then a read already running for the same cursor. Only when neither serves, or with `force`, does
 * it call `load`, counting the requests because their number sets how long the answer lasts. Each
 * slot and page shares one entry, which keeps at most one answer, whatever the cursor.
 */
import { LruCache } from '#common/collections/lru-cache.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { isDueAt, isPaced, type PacedRead, type RequestCounter } from './pacing.ts'

interface Entry<Answer> {
  inFlight: Map<string | undefined, Promise<{ answer: Answer; requests: number }>>
  kept?: PacedRead & { cursor: string | undefined; result: Answer; degraded: boolean; answers: boolean }
  newestSettled: number
}

/**
 * Answers a page of a paced provider from its last read until the next one is due. `reset` must follow a change of
 * connection.
 */
export function createPacedPageReads<Answer>(
  counter: RequestCounter,
  tests: Record<'throttled' | 'keepable' | 'degraded', (answer: Answer) => boolean>,
) {
  const entries = new LruCache<string, Entry<Answer>>({ maxEntries: 200 })
  let order = 0

  function keep(entry: Entry<Answer>, cursor: string | undefined, read: PacedRead, result: Answer) {
    // A result that can't be kept removes only the kept answer of its own cursor.
    const replaced = entry.kept?.cursor === cursor ? entry.kept : undefined
    if (tests.throttled(result)) entry.kept = { ...read, cursor, result, degraded: false, answers: true }
    else if (tests.keepable(result)) {
      const degraded = tests.degraded(result)
      // A first degraded answer is kept but not served, so the next call reads again. If that one
      // is degraded too, it is served until due.
      entry.kept = { ...read, cursor, result, degraded, answers: !degraded || replaced?.degraded === true }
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
      if (!force && kept?.answers && kept.cursor === cursor && !isDueAt(providerId, kept, readAt)) return kept.result
      const running = !force && inFlight.get(cursor)
      if (running) return (await running).answer

      const reading = counter.count(load)
      inFlight.set(cursor, reading)
      try {
        const { answer, requests } = await reading
        // Reads are numbered at their start. If read 5 settles before read 4, read 4 still answers
        // its own caller but isn't kept.
        if (started > entry.newestSettled) {
          entry.newestSettled = started
          keep(entry, cursor, { readAt, requests }, answer)
        }
        return answer
      } finally {
        // A forced read may have taken this cursor's place meanwhile, and its promise must stay
        // for others to join.
        if (inFlight.get(cursor) === reading) inFlight.delete(cursor)
      }
    },
    reset: (): void => entries.clear(),
  }
}
