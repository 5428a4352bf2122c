/*
 * Extends a session's transcript backwards by one page and reports whether more remains. A cached
 * anchored view takes precedence; otherwise the live stream is rebuilt from the page's rows and
 * its own. The stream is read from the cache both before and after the request, because it can
 * change in between.
 */
import type { AnchoredTranscriptView } from '../stream-state.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { loadEarlierAnchoredHistory } from './anchored-view.ts'
import {
  baseOf,
  buildStreamFromRows,
  mergeSkipped,
  rowsMergedBySeq,
  withSteps,
  withTranscriptStatus,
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

/** `complete`: there is nothing earlier. `stopped`: the loaded page no longer fits, so nothing was changed. */
export type LoadedPage = 'complete' | 'loaded' | 'stopped'

/** Loads the page of history that ends where the transcript begins, and adds it there. */
export async function loadEarlierSessionHistory(reader: HistoryReader): Promise<LoadedPage> {
  const { queryClient, agent, sessionId } = reader
  const anchored = queryClient.getQueryData<AnchoredTranscriptView>(queryKeys.sessionStreamAnchored(sessionId))
  if (anchored) return loadEarlierAnchoredHistory(reader, anchored)
  await waitForSessionStreamRead(reader)
  const before = cachedStream(reader)
  // A base of 0 means the stream already starts at the log's beginning. Without kept rows there is
  // nothing to rebuild from.
  if (!before?.epoch || !before.baseSeq || !before.rows) return 'complete'
  if (isReadingHistory(sessionId)) return 'stopped'

  const { epoch, baseSeq } = before
  const page = await agent.getSessionHistoryEarlier(sessionId, { epoch, beforeSeq: baseSeq, ...historyBudget })
  if (page.epoch !== epoch) {
    requestSessionStreamRefetch(queryClient, sessionId)
    return 'stopped'
  }
  const live = cachedStream(reader)
  // New frames may have raised `lastSeq` meanwhile; only a changed log or base makes the page
  // unusable.
  const fits = live?.rows && live.epoch === epoch && live.baseSeq === baseSeq && !isReadingHistory(sessionId)
  const base = baseOf(page)
  // With a live base of 200, a page based at 120 is added, but one based at 200 brings nothing
  // earlier.
  if (!fits || base.baseSeq >= baseSeq) return 'stopped'

  const rebuilt = buildStreamFromRows(sessionId, {
    epoch,
    ...base,
    rows: rowsMergedBySeq(base.closure, page.updates, live.rows!.toArray()),
    skipped: mergeSkipped(base.skipped, live.skipped),
    subagentSteps: live.subagentSteps,
  })
  // Adding earlier rows must not move the end, or the live stream would lose or repeat updates.
  if (rebuilt.lastSeq !== live.lastSeq) {
    requestSessionStreamRefetch(queryClient, sessionId)
    return 'stopped'
  }
  // The rebuild starts from an empty stream, so the status has to be carried over from the live
  // one.
  const state = withTranscriptStatus(withSteps(rebuilt, page.subagentSteps), live)
  queryClient.setQueryData(queryKeys.sessionStream(sessionId), state)
  afterSessionStreamApplied(queryClient, sessionId, false, state)
  return base.baseSeq > 0 ? 'loaded' : 'complete'
}
