import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { IndexOperation } from '../worker/protocol.ts'
import type { ListCandidates } from './candidates.ts'
import { inSlices } from './in-slices.ts'
import type { SessionIndexer } from './session-indexer.ts'

export interface CatchUpOptions {
  reads: () => TranscriptIndexReads
  indexers: SessionIndexer[]
  listCandidates: ListCandidates
  indexTail: (sessionId: string) => void
  isClosed: () => boolean
  reportFailure: (err: unknown) => void
}

/** Finds sessions that changed while nobody indexed them. */
export interface CatchUp {
  list(): Promise<void>
  /**
   * Answers the operations that note how far the last complete listing came. To be written only when everything that it
   * found is indexed.
   */
  takeOperations(): IndexOperation[]
}

/** How much further back each listing looks than it must, because of clocks that were set and writes that came late. */
const marginMs = 10 * 60_000

export function createCatchUp(options: CatchUpOptions): CatchUp {
  const { reads, indexers, listCandidates, indexTail, isClosed, reportFailure } = options
  let isListing = false
  let listedAt: number | null = null

  async function listIncomplete() {
    for (const indexer of indexers) {
      for (const sessionId of indexer.incompleteSessionIds?.() ?? []) {
        if (isClosed()) return
        if (!(await indexer.isCurrent(sessionId))) indexTail(sessionId)
      }
    }
  }

  async function list() {
    const startedAt = Date.now()
    const horizon = reads().getMeta('caught_up_to') ?? reads().getMeta('activated_at')
    const since = horizon === undefined ? undefined : Number(horizon) - marginMs
    const { candidates, complete } = await listCandidates(since)
    if (isClosed()) return
    for await (const { sessionId, activeAt, current } of inSlices(candidates)) {
      if (current || activeAt < (since ?? 0)) continue
      const indexedAt = reads().sessionIndexedAt(sessionId)
      if (indexedAt === null || activeAt > indexedAt) indexTail(sessionId)
    }
    await listIncomplete().catch(reportFailure)
    if (isClosed()) return
    for (const sessionId of reads().erroredSessionIds()) indexTail(sessionId)
    if (complete) listedAt = startedAt
  }

  return {
    async list() {
      if (isListing) return
      isListing = true
      try {
        await list()
      } finally {
        isListing = false
      }
    },
    takeOperations() {
      if (listedAt === null) return []
      const value = String(listedAt)
      listedAt = null
      return [{ kind: 'set-meta', key: 'caught_up_to', value }]
    },
  }
}
