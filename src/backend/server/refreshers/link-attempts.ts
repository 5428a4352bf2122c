import { isRecent } from '#common/schedules/recent.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'

/** Picks the links that were left alone longest. One that can't be read waits its turn like one that was. */
export function createLinkAttempts(now: () => number) {
  const attempts = new Map<string, number>()

  return {
    record: (linkId: string): void => void attempts.set(linkId, now()),
    /** Those of the last while; older ones are forgotten. */
    since(ageMs: number): string[] {
      for (const [id, at] of attempts) if (!isRecent(at, ageMs, now())) attempts.delete(id)
      return [...attempts.keys()]
    },
    /** `links` are all that the job has; `minAgeMs` is infinite for one that it never reads. */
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
