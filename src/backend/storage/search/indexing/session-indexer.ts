import type { IndexCandidate } from '../worker/protocol.ts'

/** How one run of an indexing job ended. */
export type IndexRunAnswer =
  /** The job has more to do, and must be run again. */
  | 'yield'
  | 'done'
  /** The job is no longer wanted, or there is nothing to index. */
  | 'gone'

/** Keeps the index in step with one kind of session. */
export interface SessionIndexer {
  /**
   * Indexes what was added to a session. `whole-needed`: an indexed part has changed, so the session must be indexed
   * anew.
   */
  indexTail(
    sessionId: string,
    isCurrent: () => boolean,
    shouldYield: () => boolean,
  ): Promise<IndexRunAnswer | 'whole-needed'>
  /** Indexes all of a session anew. */
  indexWhole(sessionId: string, isCurrent: () => boolean, shouldYield: () => boolean): Promise<IndexRunAnswer>
  recordFailure(sessionId: string, message: string): Promise<void>
  /** The sessions that were active since a time, or all of them. */
  listCandidates(since?: number): Promise<IndexCandidate[]>
  /** The sessions of which only a part is indexed. */
  incompleteSessionIds?(): string[]
  isCurrent(sessionId: string): Promise<boolean>
}
