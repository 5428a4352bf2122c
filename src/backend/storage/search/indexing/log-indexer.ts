/*
 * Reads a session's update log in the worker and then commits what was read to the index in a
 * second request. The documents stay with the worker, and only their read id passes through here.
 * The outcomes are turned into the answers by which the job queue ends a job, repeats it or asks
 * for a complete read.
 */
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import type { SessionIndexer } from './session-indexer.ts'

/** Indexes the stored update logs of chat sessions. */
export function createLogIndexer({
  worker,
  reads,
}: {
  worker: SearchWorker
  reads: () => TranscriptIndexReads
}): SessionIndexer {
  async function index(sessionId: string, isCurrent: () => boolean, whole: boolean) {
    const { outcome, readId, from } = await worker.query('log-read', { sessionId, whole }, isCurrent)
    if (outcome.kind !== 'read') return isCurrent() ? outcome.kind : 'gone'
    // The read took time, so the session may be deleted or the job replaced by now. Documents that
    // won't be committed are released, since no commit will name their read id.
    if (!isCurrent() || reads().isTombstoned(sessionId)) {
      await worker.query('release', { readId })
      return 'gone'
    }
    const { position } = outcome
    return (await worker.run('log-commit', { sessionId, from, docs: { readId }, position })) ? 'done' : 'gone'
  }

  return {
    async indexTail(sessionId, isCurrent) {
      const answer = await index(sessionId, isCurrent, false)
      return answer === 'changed' ? 'whole-needed' : answer === 'done' ? 'done' : 'gone'
    },
    async indexWhole(sessionId, isCurrent) {
      const answer = await index(sessionId, isCurrent, true)
      // It was rewritten while it was read.
      return answer === 'changed' ? 'yield' : answer === 'done' ? 'done' : 'gone'
    },
    recordFailure: (sessionId, message) => worker.run('source-failed', { of: { sessionId }, message }),
    listCandidates: (since = 0) => worker.query('log-candidates', { since, sessionIds: null }),
    incompleteSessionIds: () => reads().incompleteSessionIds('acp'),
    async isCurrent(sessionId) {
      const [log] = await worker.query('log-candidates', { since: 0, sessionIds: [sessionId] })
      // A session for which the worker lists no log counts as current.
      return log?.current ?? true
    },
  }
}
