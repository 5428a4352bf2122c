import type { SequencedUpdate, SessionHistoryPage } from '#common/session/stream.ts'
import { AppendOnlyRows } from '../append-only-rows.ts'
import { foldHistoryUpdates } from '../apply-frame.ts'
import { foldUpdates } from '../reducer/reduce.ts'
import { createEmptySessionStream, type SessionStreamState, type SubagentSteps } from '../stream-state.ts'

/** Where a loaded part of the history begins, and which earlier rows it needs. */
export interface HistoryBase {
  baseSeq: number
  turnsBefore: number
  /** Rows before the loaded part to which it refers. */
  closure: readonly SequencedUpdate[]
  skipped?: readonly unknown[]
}

/** A loaded part of a log. */
export interface HistoryWindow extends Omit<HistoryBase, 'closure'> {
  epoch: string
  /** One row for each number, in order. Those up to the base are rows to which the later ones refer. */
  rows: readonly SequencedUpdate[]
  subagentSteps?: SubagentSteps
}

export interface FoldedPage {
  state: SessionStreamState
  /** The log has more updates than were read. */
  needsRefetch: boolean
  /** The log ends before updates that the page has, so it was replaced. */
  wipedLog: boolean
}

export function foldHistoryPage(
  known: SessionStreamState | undefined,
  page: SessionHistoryPage,
  sessionId: string,
): FoldedPage {
  const { epoch, lastSeq, baseSeq = 0 } = page
  const current = known ?? createEmptySessionStream()
  if (epoch === null) return { state: withTranscriptStatus(current, page), needsRefetch: false, wipedLog: false }
  const isSameLog = current.epoch === epoch
  if (isSameLog && lastSeq < current.lastSeq) return { state: current, needsRefetch: false, wipedLog: true }

  const startsAnew = baseSeq > 0 && (!isSameLog || baseSeq > current.lastSeq)
  const folded = startsAnew
    ? startStreamFromClosure(sessionId, epoch, baseOf(page), page.updates)
    : foldHistoryUpdates(
        withSkipped(isSameLog ? current : { ...createEmptySessionStream(), epoch }, page.skipped),
        sessionId,
        page.updates,
      )
  const state = withTranscriptStatus(withSteps(folded, page.subagentSteps), page)
  return { state, needsRefetch: state.lastSeq < lastSeq, wipedLog: false }
}

export function baseOf({ baseSeq = 0, turnsBefore = 0, closure = [], skipped }: SessionHistoryPage): HistoryBase {
  return { baseSeq, turnsBefore, closure, skipped }
}

export function startStreamFromClosure(
  sessionId: string,
  epoch: string,
  { baseSeq, turnsBefore, closure, skipped }: HistoryBase,
  updates: readonly SequencedUpdate[],
  { keepsRows = false } = {},
): SessionStreamState {
  let state: SessionStreamState = withSkipped({ ...createEmptySessionStream(), epoch }, skipped)
  if (baseSeq > 0 || keepsRows) {
    state = { ...state, baseSeq, turnsBefore, rows: AppendOnlyRows.of(closure) }
    state = {
      ...foldUpdates(state, sessionId, closure, { closesReply: true }),
      lastSeq: baseSeq,
      lastUserFromPrompt: false,
      replayedUserMessage: null,
    }
  }
  return foldHistoryUpdates(state, sessionId, updates)
}

/** Builds a stream and keeps the rows that it was made from, so that earlier and later ones can be added. */
export function buildStreamFromRows(sessionId: string, window: HistoryWindow): SessionStreamState {
  const { epoch, baseSeq, turnsBefore, rows, skipped, subagentSteps } = window
  const closure = rows.filter(({ seq }) => seq <= baseSeq)
  const later = rows.filter(({ seq }) => seq > baseSeq)
  const base = { baseSeq, turnsBefore, closure, skipped }
  return withSteps(startStreamFromClosure(sessionId, epoch, base, later, { keepsRows: true }), subagentSteps)
}

/** Merges rows by their number, in order. When two lists have the same number, the later list counts. */
export function rowsMergedBySeq(...lists: (readonly SequencedUpdate[])[]): SequencedUpdate[] {
  const rows = new Map(lists.flat().map((row) => [row.seq, row]))
  return [...rows.values()].toSorted((one, other) => one.seq - other.seq)
}

export function windowOf(page: SessionHistoryPage & { epoch: string }): HistoryWindow {
  const { epoch, updates, subagentSteps } = page
  const { closure, ...base } = baseOf(page)
  return { epoch, ...base, rows: rowsMergedBySeq(closure, updates), subagentSteps }
}

export function mergeSkipped(...lists: (readonly unknown[] | undefined)[]): readonly unknown[] | undefined {
  const known = new Map(lists.flatMap((list) => list ?? []).map((item) => [JSON.stringify(item), item]))
  return known.size > 0 ? [...known.values()] : undefined
}

/**
 * Merges the numbers of subagents' steps. Each answer counts all steps of the subagents in it, so the newest count is
 * right.
 */
export function mergeSubagentSteps(
  one: SubagentSteps | undefined,
  other: SubagentSteps | undefined,
): SubagentSteps | undefined {
  if (!one || !other) return one ?? other
  const [older, newer] = one.asOfSeq <= other.asOfSeq ? [one, other] : [other, one]
  return { asOfSeq: newer.asOfSeq, byCard: { ...older.byCard, ...newer.byCard } }
}

export function withSteps(state: SessionStreamState, steps: SubagentSteps | undefined): SessionStreamState {
  const subagentSteps = mergeSubagentSteps(state.subagentSteps, steps)
  return subagentSteps ? { ...state, subagentSteps } : state
}

function withSkipped(state: SessionStreamState, more: readonly unknown[] | undefined): SessionStreamState {
  return more?.length ? { ...state, skipped: mergeSkipped(state.skipped, more) } : state
}

/** Sets what the last answer said about the agent's own record of the conversation. */
export function withTranscriptStatus(
  state: SessionStreamState,
  { transcriptStatus, transcriptTruncated }: Pick<SessionStreamState, 'transcriptStatus' | 'transcriptTruncated'>,
): SessionStreamState {
  return { ...state, transcriptStatus, transcriptTruncated }
}
