import type { SessionHistoryPage } from '#common/session/stream.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { AnchoredTranscriptView, SessionStreamState } from '../stream-state.ts'
import { sessionViewAnchor } from '#ui/session/transcript/reading/reading-place.ts'
import type { LoadedPage } from './earlier-pages.ts'
import {
  baseOf,
  buildStreamFromRows,
  mergeSkipped,
  rowsMergedBySeq,
  windowOf,
  withSteps,
  withTranscriptStatus,
  type HistoryWindow,
} from './fold-history.ts'
import {
  afterSessionStreamApplied,
  cachedStream,
  historyBudget,
  requestSessionStreamRefetch,
  waitForSessionStreamRead,
  type HistoryReader,
} from './live-stream.ts'
import { isReadingHistory } from './read-state.ts'

/** A row of the stored history to show. */
export interface HistoryTarget {
  seq?: number
  rowId: number
  logId: string | null
}

const cachedView = ({ queryClient, sessionId }: HistoryReader) =>
  queryClient.getQueryData<AnchoredTranscriptView>(queryKeys.sessionStreamAnchored(sessionId))

const writeView = ({ queryClient, sessionId }: HistoryReader, view: AnchoredTranscriptView) =>
  void queryClient.setQueryData(queryKeys.sessionStreamAnchored(sessionId), view)

/** Leaves the older history, so that the live transcript is shown again. */
export function dropAnchoredView({ queryClient, sessionId }: Pick<HistoryReader, 'queryClient' | 'sessionId'>): void {
  const queryKey = queryKeys.sessionStreamAnchored(sessionId)
  // Views hear of a changed value, but not of a removed one.
  if (queryClient.getQueryData(queryKey)) queryClient.setQueryData(queryKey, null)
}

/** Scrolls to a row of the live transcript. */
function goLive(reader: HistoryReader, seq: number): 'in-live' {
  dropAnchoredView(reader)
  sessionViewAnchor.set(reader.sessionId, seq)
  return 'in-live'
}

/** Leaves the older history, because its log was replaced while the person was reading it. */
function leaveOldLog(reader: HistoryReader): 'stopped' {
  dropAnchoredView(reader)
  sessionViewAnchor.set(reader.sessionId, null)
  requestSessionStreamRefetch(reader.queryClient, reader.sessionId)
  return 'stopped'
}

/** Shows the history around a row: in the live transcript if it has the row, else in a view of its own. */
export async function openSessionHistoryAround(
  reader: HistoryReader,
  { seq, rowId, logId }: HistoryTarget,
  isCurrent: () => boolean,
): Promise<'in-live' | 'anchored' | 'stale'> {
  const { agent, sessionId } = reader
  const live = cachedStream(reader)
  if (seq !== undefined && logId !== null && isOfLog(live, logId) && holdsSeq(live, seq)) return goLive(reader, seq)

  const page = await agent.getSessionHistoryAround(sessionId, { around: { rowId, logId }, ...historyBudget })
  if (!isCurrent()) return 'stale'
  const { anchorSeq } = page
  if (!hasEpoch(page) || anchorSeq === undefined) {
    sessionViewAnchor.set(sessionId, null)
    return 'stale'
  }
  const now = cachedStream(reader)
  if (now?.epoch === page.epoch && holdsSeq(now, anchorSeq)) return goLive(reader, anchorSeq)

  const window = windowOf(page)
  if (!page.later && (await mergeWindowIntoLiveStream(reader, window, page))) {
    return isCurrent() ? goLive(reader, anchorSeq) : 'stale'
  }
  if (!isCurrent()) return 'stale'
  writeView(reader, {
    state: buildStreamFromRows(sessionId, window),
    anchorSeq,
    later: page.later ?? { afterSeq: endOf(window) },
    anchorRowId: rowId,
  })
  sessionViewAnchor.set(sessionId, anchorSeq)
  return 'anchored'
}

/** Shows the history around a row that was loaded before and dropped since. */
export async function openSessionHistoryAgain(
  reader: HistoryReader,
  seq: number,
  isCurrent: () => boolean,
): Promise<'anchored' | 'stale'> {
  const { agent, sessionId } = reader
  const epoch = cachedStream(reader)?.epoch
  if (!epoch) return 'stale'
  const page = await agent.getSessionHistoryEarlier(sessionId, { epoch, beforeSeq: seq, ...historyBudget })
  if (!hasEpoch(page) || page.epoch !== epoch) return 'stale'
  const window = windowOf(page)
  const view: AnchoredTranscriptView = {
    state: buildStreamFromRows(sessionId, window),
    anchorSeq: seq,
    later: { afterSeq: endOf(window) },
    // A negative id belongs to no stored row, and says that nobody asked for one.
    anchorRowId: -seq,
  }
  // The wanted row is the last one of this page. Without later rows, the list couldn't scroll it to where it was read.
  const next = await readLater(reader, view).catch(() => null)
  if (!isCurrent()) return 'stale'
  const whole = next ? viewWith(reader, view, next) : view
  writeView(reader, whole)
  if (next) await goOnWith(reader, whole, next)
  return 'anchored'
}

const hasEpoch = (page: SessionHistoryPage): page is SessionHistoryPage & { epoch: string } => page.epoch !== null

/**
 * Whether a stream belongs to a log. Its epoch begins with the log's name, and may have a suffix when the reader has
 * closed an open end.
 */
const isOfLog = (live: SessionStreamState | undefined, logId: string) => isEpochOfLog(live?.epoch, logId)

const isEpochOfLog = (epoch: string | null | undefined, logId: string) => epoch?.split('~')[0] === logId

/**
 * The number of a stored row in a stream; null when the row belongs to another log. A log without a name belongs to the
 * session's only stream, because it gets the name when the session is resumed.
 */
export const seqInEpoch = ({ seq, logId }: HistoryTarget, epoch: string | null): number | null =>
  seq !== undefined && epoch !== null && (logId === null || isEpochOfLog(epoch, logId)) ? seq : null

const holdsSeq = (live: SessionStreamState | undefined, seq: number) =>
  live !== undefined && seq > (live.baseSeq ?? 0) && seq <= live.lastSeq

const endOf = ({ rows, baseSeq }: Pick<HistoryWindow, 'rows' | 'baseSeq'>) => rows.at(-1)?.seq ?? baseSeq

/**
 * Joins a loaded part of the history with the live transcript. Answers true when the live transcript has all of it now.
 */
export async function mergeWindowIntoLiveStream(
  reader: HistoryReader,
  window: HistoryWindow,
  page?: SessionHistoryPage,
): Promise<boolean> {
  const { queryClient, sessionId } = reader
  await waitForSessionStreamRead(reader)
  if (isReadingHistory(sessionId)) return false
  const write = (state: SessionStreamState) => {
    queryClient.setQueryData(queryKeys.sessionStream(sessionId), state)
    afterSessionStreamApplied(queryClient, sessionId, false, state)
    return true
  }

  const live = cachedStream(reader)
  if (live?.epoch !== window.epoch) {
    // The live transcript belongs to another log, so a page that reaches the end of this one can take its place.
    return (
      page !== undefined && !page.later && write(withTranscriptStatus(buildStreamFromRows(sessionId, window), page))
    )
  }
  const end = endOf(window)
  const liveBase = live.baseSeq ?? 0
  if (liveBase <= window.baseSeq) return live.lastSeq >= end
  if (!live.rows || end < liveBase) return false

  const { baseSeq, turnsBefore, rows, epoch } = window
  const rebuilt = buildStreamFromRows(sessionId, {
    epoch,
    baseSeq,
    turnsBefore,
    rows: rowsMergedBySeq(rows, live.rows.toArray()),
    skipped: mergeSkipped(window.skipped, live.skipped),
  })
  if (rebuilt.lastSeq !== Math.max(live.lastSeq, end)) {
    requestSessionStreamRefetch(queryClient, sessionId)
    return false
  }
  const steps = live.subagentSteps ?? window.subagentSteps
  const subagentSteps = steps && { ...steps, byCard: { ...window.subagentSteps?.byCard, ...steps.byCard } }
  return write(withTranscriptStatus({ ...rebuilt, ...(subagentSteps && { subagentSteps }) }, live))
}

interface LaterHistory {
  /** The stretch that was there, with what follows it. */
  window: HistoryWindow
  page: SessionHistoryPage
}

/** Null when the log was replaced. */
async function readLater(
  { agent, sessionId }: HistoryReader,
  { state, later }: AnchoredTranscriptView,
): Promise<LaterHistory | null> {
  const { epoch, rows, baseSeq = 0, turnsBefore = 0, skipped, subagentSteps } = state
  if (!epoch) return null
  const page = await agent.getSessionHistoryAround(sessionId, {
    later: { epoch, afterSeq: later.afterSeq },
    ...historyBudget,
  })
  if (page.epoch !== epoch) return null
  const window: HistoryWindow = {
    epoch,
    baseSeq,
    turnsBefore,
    rows: rowsMergedBySeq(page.closure ?? [], rows?.toArray() ?? [], page.updates),
    skipped: mergeSkipped(skipped, page.skipped),
    subagentSteps,
  }
  return { window, page }
}

const viewWith = (
  { sessionId }: HistoryReader,
  view: AnchoredTranscriptView,
  { window, page }: LaterHistory,
): AnchoredTranscriptView => ({
  ...view,
  state: withSteps(buildStreamFromRows(sessionId, window), page.subagentSteps),
  later: page.later ?? { afterSeq: endOf(window) },
})

/** Loads the next later part. `rejoined`: it has reached the live transcript, which is shown from now on. */
export async function loadLaterAnchoredHistory(reader: HistoryReader): Promise<'rejoined' | 'stopped' | 'loaded'> {
  const view = cachedView(reader)
  if (!view?.state.epoch) return 'stopped'
  const next = await readLater(reader, view)
  if (cachedView(reader) !== view) return 'stopped'
  return next ? goOnWith(reader, view, next) : leaveOldLog(reader)
}

async function goOnWith(
  reader: HistoryReader,
  view: AnchoredTranscriptView,
  next: LaterHistory,
): Promise<'rejoined' | 'stopped' | 'loaded'> {
  const { queryClient, sessionId } = reader
  const { window, page } = next
  const { epoch } = window
  const isSameView = () => cachedView(reader) === view
  const newEnd = endOf(window)
  const live = cachedStream(reader)
  if (live?.epoch === epoch && (!page.later || newEnd >= (live.baseSeq ?? 0))) {
    if (await mergeWindowIntoLiveStream(reader, window)) {
      if (!isSameView()) return 'stopped'
      dropAnchoredView(reader)
      return 'rejoined'
    }
  } else if (live?.epoch && live.epoch !== epoch) requestSessionStreamRefetch(queryClient, sessionId)

  const { rows, baseSeq = 0 } = view.state
  if (!isSameView() || newEnd <= endOf({ rows: rows?.toArray() ?? [], baseSeq })) return 'stopped'
  writeView(reader, viewWith(reader, view, next))
  return 'loaded'
}

export async function loadEarlierAnchoredHistory(
  reader: HistoryReader,
  view: AnchoredTranscriptView,
): Promise<LoadedPage> {
  const { agent, sessionId } = reader
  const { epoch, baseSeq, rows, lastSeq, skipped, subagentSteps } = view.state
  if (!epoch || !baseSeq || !rows) return 'complete'
  const page = await agent.getSessionHistoryEarlier(sessionId, { epoch, beforeSeq: baseSeq, ...historyBudget })
  if (cachedView(reader) !== view) return 'stopped'
  if (page.epoch !== epoch) return leaveOldLog(reader)
  const base = baseOf(page)
  if (base.baseSeq >= baseSeq) return 'stopped'
  const state = buildStreamFromRows(sessionId, {
    epoch,
    ...base,
    rows: rowsMergedBySeq(base.closure, page.updates, rows.toArray()),
    skipped: mergeSkipped(base.skipped, skipped),
    subagentSteps,
  })
  if (state.lastSeq !== lastSeq) return 'stopped'
  writeView(reader, { ...view, state: withSteps(state, page.subagentSteps) })
  return base.baseSeq > 0 ? 'loaded' : 'complete'
}
