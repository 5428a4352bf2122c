import type { IndexCandidate } from '../worker/protocol.ts'

/** How one run of an indexing job ended. */
export type IndexRunAnswer =
  /** There is more to do; run again. */
  | 'yield'
  | 'done'
  /** The job is not wanted any more, or there is nothing to index. */
  | 'gone'

/** Keeps the index in step with one kind of session. */
export interface SessionIndexer {
  /** Reads what was added. `whole-needed`: what was read before has changed. */
  indexTail(
    sessionId: string,
    isCurrent: () => boolean,
    shouldYield: () => boolean,
  ): Promise<IndexRunAnswer | 'whole-needed'>
  /** Reads everything of the session anew. */
  indexWhole(sessionId: string, isCurrent: () => boolean, shouldYield: () => boolean): Promise<IndexRunAnswer>
  recordFailure(sessionId: string, message: string): Promise<void>
  /** The sessions active at or after a time, or all of them. */
  listCandidates(since?: number): Promise<IndexCandidate[]>
  /** The sessions of which only a part is indexed. */
  incompleteSessionIds?(): string[]
  isCurrent(sessionId: string): Promise<boolean>
}
