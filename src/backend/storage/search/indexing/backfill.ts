import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { IndexCandidate } from '../worker/protocol.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import type { ListCandidates } from './candidates.ts'
import { inSlices } from './in-slices.ts'

export interface BackfillOptions {
  worker: SearchWorker
  reads: () => TranscriptIndexReads
  listCandidates: ListCandidates
  indexWhole: (sessionId: string) => void
  onProgress: () => void
}

/** Indexes the conversations that existed before the index. It goes on after a restart. */
export interface Backfill {
  /** Continues the backfill, unless it is complete or running. */
  start: () => Promise<void>
  /** To be called when a session was read as far as possible. */
  noteRead(sessionId: string): void
  progress(): TranscriptSearchStatus['backfill']
}

const progressEveryMs = 250

export function createBackfill({ worker, reads, listCandidates, indexWhole, onProgress }: BackfillOptions): Backfill {
  const unread = new Set<string>()
  let total = 0
  let isListComplete = false
  let reportedAt = 0

  async function noteEnd() {
    if (isListComplete) await worker.run('set-meta', { key: 'backfilled_at', value: String(Date.now()) })
  }

  return {
    async start() {
      if (unread.size > 0 || reads().getMeta('backfilled_at') !== undefined) return
      const { candidates, complete } = await listCandidates()
      const missing: IndexCandidate[] = []
      for await (const candidate of inSlices(candidates)) {
        if (!candidate.current && !reads().sessionIndexedAt(candidate.sessionId)) missing.push(candidate)
      }
      isListComplete = complete
      total = missing.length
      for (const { sessionId } of missing) unread.add(sessionId)
      for (const { sessionId } of missing.sort((a, b) => b.activeAt - a.activeAt)) indexWhole(sessionId)
      if (total === 0) await noteEnd()
    },
    noteRead(sessionId) {
      if (!unread.delete(sessionId)) return
      if (unread.size > 0 && Date.now() - reportedAt < progressEveryMs) return
      reportedAt = Date.now()
      onProgress()
      // When this is lost, the next start finds out that nothing is missing.
      if (unread.size === 0) noteEnd().catch(() => {})
    },
    progress: () => ({ running: unread.size > 0, sessionsDone: total - unread.size, sessionsTotal: total }),
  }
}
