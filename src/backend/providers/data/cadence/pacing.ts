import { AsyncLocalStorage } from 'node:async_hooks'
import type { ProviderId } from '#common/providers/provider-ids.ts'

/**
 * How many requests a host allows each person, by its own documentation. For hosts that are missing here, that is
 * unknown, or more than lists could ever need.
 */
const allowances: Partial<Record<ProviderId, { requests: number; perMs: number }>> = {
  bitbucket: { requests: 1000, perMs: 3_600_000 },
  bitbucketServer: { requests: 300, perMs: 60_000 },
  // It counts the load that requests cause, of which a list takes about as much as a page that somebody looks at.
  azure: { requests: 600, perMs: 300_000 },
  gitlab: { requests: 2000, perMs: 60_000 },
  linear: { requests: 1500, perMs: 3_600_000 },
  trello: { requests: 100, perMs: 10_000 },
}

/** The share of a host's allowance that each regularly read list may take. The rest is for what the person does. */
const shareOfList = 1 / 4
/** A list whose interval would be shorter than this isn't held back at all. */
const shortestIntervalMs = 60_000
const longestIntervalMs = 30 * 60_000

export const isPaced = (providerId: ProviderId): boolean => providerId in allowances

/** How long to wait before a list is read again that took this many requests. */
function intervalMs(providerId: ProviderId, requests: number): number {
  const allowed = allowances[providerId]
  const interval = allowed ? (requests * allowed.perMs) / (allowed.requests * shareOfList) : 0
  return interval < shortestIntervalMs ? 0 : Math.min(interval, longestIntervalMs)
}

/** When a list was read, and how many requests that took. */
export interface PacedRead {
  readAt: number
  requests: number
}

export const isDueAt = (providerId: ProviderId, last: PacedRead | undefined, now: number): boolean =>
  last === undefined || now < last.readAt || now - last.readAt >= intervalMs(providerId, last.requests)

/** Counts the requests that a read sends to its host. */
export interface RequestCounter {
  count<Answer>(read: () => Promise<Answer>): Promise<{ answer: Answer; requests: number }>
  /** To be called in the asynchronous scope of each request. */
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
