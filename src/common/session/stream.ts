import type { SessionUpdate } from './updates.ts'

/** An update with its place in the stream. */
export interface SequencedUpdate {
  /** The update's number, from 1; consecutive updates of an epoch differ by exactly 1. */
  seq: number
  update: SessionUpdate
  /** ISO time; null for entries that the reader made up to close an open end. */
  at: string | null
}

/** The unit of every session stream, pushed as `session-update`. */
export interface SessionStreamFrame extends SequencedUpdate {
  sessionId: string
  /** Names one unbroken numbering of the session's updates. Whoever sees a new one starts over. */
  epoch: string
}

export interface SessionHistoryPage {
  /** Null when the session has no readable history. */
  epoch: string | null
  lastSeq: number
  updates: SequencedUpdate[]
  /** The page begins after this row. */
  baseSeq?: number
  /** Earlier rows that the page needs to make sense by itself. */
  closure?: SequencedUpdate[]
  turnsBefore?: number
  earlier?: { beforeSeq: number } | null
  later?: { afterSeq: number } | null
  anchorSeq?: number
  skipped?: unknown[]
  subagentSteps?: { asOfSeq: number; byCard: Record<string, number> }
  transcriptStatus?: string
  transcriptTruncated?: boolean
}

export interface SessionHistorySince {
  epoch: string
  sinceSeq: number
}

export interface SessionHistoryEarlier {
  epoch: string
  beforeSeq: number
  budgetBytes?: number
}

export type SessionHistoryAround =
  | { rowId: number; logId: string | null; budgetBytes?: number }
  | { epoch: string; afterSeq: number; budgetBytes?: number }
