import { AsyncLocalStorage } from 'node:async_hooks'
import type { ProviderId } from '#common/providers/provider-ids.ts'

/** What a host allows each person, as it says itself. Of the others it is unknown, or more than lists could ever take. */
const allowances: Partial<Record<ProviderId, { requests: number; perMs: number }>> = {
  bitbucket: { requests: 1000, perMs: 3_600_000 },
  bitbucketServer: { requests: 300, perMs: 60_000 },
  // It counts the load that requests cause, of which a list takes about as much as a page that somebody looks at.
  azure: { requests: 600, perMs: 300_000 },
  gitlab: { requests: 2000, perMs: 60_000 },
  linear: { requests: 1500, perMs: 3_600_000 },
  trello: { requests: 100, perMs: 10_000 },
}

/** Each of the lists that are read again and again may take this much of it. The rest is for what the person does. */
const shareOfList = 1 / 4
/** A list that may be read as often as this is not held back at all. */
const shortestIntervalMs = 60_000
const longestIntervalMs = 30 * 60_000

export const isPaced = (providerId: ProviderId): boolean => providerId in allowances

/** How long a list is left alone that took so many requests. */
function intervalMs(providerId: ProviderId, requests: number): number {
  const allowed = allowances[providerId]
  const interval = allowed ? (requests * allowed.perMs) / (allowed.requests * shareOfList) : 0
  return interval < shortestIntervalMs ? 0 : Math.min(interval, longestIntervalMs)
}

/** A read, and how many requests it took. */
export interface PacedRead {
  readAt: number
  requests: number
}

export const isDueAt = (providerId: ProviderId, last: PacedRead | undefined, now: number): boolean =>
  last === undefined || now < last.readAt || now - last.readAt >= intervalMs(providerId, last.requests)

/** Counts what a read asks of its host. */
export interface RequestCounter {
  count<Answer>(read: () => Promise<Answer>): Promise<{ answer: Answer; requests: number }>
  /** Called in the asynchronous scope of each request. */
  noteRequest: () => void
}

export function createRequestCounter(): RequestCounter {
  const reads = new AsyncLocalStorage<{ requests: number }>()
  return {
    async count(read) {
      const own = { requests: 0 }
      const answer = await reads.run(own, read)
      return { answer, requests: own.requests }
    },
    noteRequest: () => {
      const read = reads.getStore()
      if (read) read.requests++
    },
  }
}
