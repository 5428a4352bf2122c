import { isRecent } from '#common/schedules/recent.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'

/** Chooses the links that weren't read for the longest time. A failed read counts like a successful one. */
export function createLinkAttempts(now: () => number) {
  const attempts = new Map<string, number>()

  return {
    record: (linkId: string): void => void attempts.set(linkId, now()),
    /** The links that were tried within this time. Older attempts are forgotten. */
    since(ageMs: number): string[] {
      for (const [id, at] of attempts) if (!isRecent(at, ageMs, now())) attempts.delete(id)
      return [...attempts.keys()]
    },
    /**
     * Chooses the links to read. `links` are all those of the job; `minAgeMs` is infinite for one that is never read.
     */
    selectDue(links: readonly LinkRecord[], minAgeMs: (link: LinkRecord) => number, limit: number): LinkRecord[] {
      const ids = new Set(links.map(({ id }) => id))
      for (const id of attempts.keys()) if (!ids.has(id)) attempts.delete(id)
      return links
        .map((link) => ({ link, touched: Math.max(Date.parse(link.syncedAt ?? '') || 0, attempts.get(link.id) ?? 0) }))
        .filter(({ link, touched }) => !isRecent(touched, minAgeMs(link), now()))
        .sort((a, b) => a.touched - b.touched)
        .slice(0, limit)
        .map(({ link }) => link)
    },
  }
}
