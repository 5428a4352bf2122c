import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionHistoryIndex } from './history-index.ts'

/** One log that is read in pages. */
export interface PagedLog {
  epoch: string
  /** The id of the stored log; null when it has none. */
  logId: string | null
  index: SessionHistoryIndex
  /** Answers rows by their numbers, which ascend. Fails with `StoredLogMovedError` when one is missing. */
  read(rows: readonly number[]): SequencedUpdate[]
  /** Entries that the reader adds after the last row, to close what nobody will close any more. */
  tail: readonly SequencedUpdate[]
}

/** The stored log is no longer the one that its index describes, or some of it can't be read. */
export class StoredLogMovedError extends Error {
  override name = 'StoredLogMovedError'

  constructor(sessionId: string) {
    super(`The stored log of session ${sessionId} changed while it was read`)
  }
}
