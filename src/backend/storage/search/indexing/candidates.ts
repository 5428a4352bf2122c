import type { IndexCandidate } from '../worker/protocol.ts'
import type { SessionIndexer } from './session-indexer.ts'

/**
 * Lists the sessions of every kind that were active since a time, or all of them. `complete` is false when one kind
 * could not be listed.
 */
export type ListCandidates = (since?: number) => Promise<{ candidates: IndexCandidate[]; complete: boolean }>

export function createCandidateList(indexers: SessionIndexer[], reportFailure: (err: unknown) => void): ListCandidates {
  return async (since) => {
    const lists = await Promise.allSettled(indexers.map((indexer) => indexer.listCandidates(since)))
    for (const list of lists) if (list.status === 'rejected') reportFailure(list.reason)
    return {
      candidates: lists.flatMap((list) => (list.status === 'fulfilled' ? list.value : [])),
      complete: lists.every(({ status }) => status === 'fulfilled'),
    }
  }
}
