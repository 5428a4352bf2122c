import type { SessionUpdate } from '#common/session/updates.ts'
import type { LineSkip } from '#backend/foundation/files/lines-in-range.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** How the transcript files of one agent program are read. Runs in the search worker, so it may hold no live state. */
export interface TranscriptReader {
  /** For files whose lines are no JSON by themselves. Undefined for a line that is no record. */
  parseLine?: (line: string) => unknown
  /** `state` is the reader's own, the same record for every line of a file. May throw on a record it cannot read. */
  translateLine(
    record: unknown,
    state: Record<string, unknown>,
    platformSessionId: string,
    logger: ScopedLogger,
  ): SessionUpdate[]
  /** `notPrompt`: nobody typed this record of the user's, such as a summary or the mark of an interruption. */
  observeTurnFacts?(record: unknown): { notPrompt?: boolean } | null
  /** Which lines need not be looked at to find messages. */
  lineSkip?: LineSkip
  /** The tags of blocks that the host adds to what the user typed. */
  hostBlockTags?: readonly string[]
}

/** By adapter id. */
export type TranscriptReaders = Readonly<Record<string, TranscriptReader>>
