/*
 * Keeps one stream per subagent in the query cache. A panel is filled by a read of the subagent's
 * history, follows the frames of its session, and grows backwards page by page. A frame that
 * doesn't fit causes another read; frames that come meanwhile are kept by query hash and applied
 * afterwards. Panels are replaced in the cache and not changed in place, so code that has awaited
 * something must fetch the current one again.
 */
import type { QueryClient, QueryKey } from '@tanstack/react-query'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { applySessionStreamFrame, foldHistoryUpdates } from '../apply-frame.ts'
import { AppendOnlyRows } from '../append-only-rows.ts'
import { foldUpdates } from '../reducer/reduce.ts'
import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import { createEmptySessionStream, type SessionStreamState, type SubagentPanelData } from '../stream-state.ts'
import type { LoadedPage } from './earlier-pages.ts'
import {
  baseOf,
  buildStreamFromRows,
  mergeSubagentSteps,
  rowsMergedBySeq,
  windowOf,
  withSteps,
  type HistoryWindow,
} from './fold-history.ts'
import { historyBudget, type HistoryReader } from './live-stream.ts'

/** Streams of single subagents. Each contains only the subagent's entries and those to which they refer. */

const cachedPanel = ({ queryClient, sessionId }: HistoryReader, toolCallId: string) =>
  queryClient.getQueryData<SubagentPanelData>(queryKeys.subagentPanel(sessionId, toolCallId))

export async function fetchSubagentPanel(reader: HistoryReader, toolCallId: string): Promise<SubagentPanelData> {
  const { agent, sessionId } = reader
  const known = cachedPanel(reader, toolCallId)
  // A panel that has content only catches up from the session's history, which keeps the earlier
  // pages already loaded.
  if (known?.served && known.stream.epoch) {
    const { epoch, lastSeq } = known.stream
    const page = await agent.getSessionHistory(sessionId, { epoch, sinceSeq: lastSeq }, historyBudget)
    // The page has to join on without a gap. With lastSeq 6, a baseSeq of 6 starts at entry 7 and
    // fits, while 9 would leave out 7 to 9. In that case, or with another epoch, the subagent's
    // history is read from scratch.
    if (page.epoch === epoch && (page.baseSeq ?? 0) <= lastSeq) {
      const stream = withSteps(foldHistoryUpdates(known.stream, sessionId, page.updates), page.subagentSteps)
      return { ...known, stream }
    }
  }
  const page = await agent.getSubagentHistory(sessionId, toolCallId)
  const { epoch, lastSeq, updates } = page
  return {
    stream: epoch === null ? createEmptySessionStream() : buildPanel(sessionId, windowOf({ ...page, epoch }), lastSeq),
    served: updates.length > 0,
    retried: known !== undefined,
  }
}

/** Builds a subagent's stream. Its numbers have gaps, because other entries lie between the subagent's. */
function buildPanel(sessionId: string, window: HistoryWindow, lastSeq: number): SessionStreamState {
  // Rows up to baseSeq are older entries to which the window refers, and they form the state on
  // which the later ones are folded. With baseSeq 4 and rows 2 and 5, row 2 is groundwork and row
  // 5 is folded.
  const later = window.rows.filter(({ seq }) => seq > window.baseSeq)
  const closure = window.rows.filter(({ seq }) => seq <= window.baseSeq)
  const before = buildStreamFromRows(sessionId, { ...window, rows: closure })
  // All rows are kept, because an earlier page rebuilds the stream from them. The lastSeq is that
  // of the log: if the subagent's last row is 5 and the log ends at 8, frame 9 has to count as the
  // next one.
  return { ...foldUpdates(before, sessionId, later), rows: AppendOnlyRows.of(window.rows), lastSeq }
}

export async function loadEarlierSubagentPanel(reader: HistoryReader, toolCallId: string): Promise<LoadedPage> {
  const { queryClient, agent, sessionId } = reader
  const queryKey = queryKeys.subagentPanel(sessionId, toolCallId)
  const { epoch, baseSeq = 0 } = cachedPanel(reader, toolCallId)?.stream ?? {}
  if (!cachedPanel(reader, toolCallId)?.served || !epoch || baseSeq === 0) return 'complete'

  const page = await agent.getSubagentHistory(sessionId, toolCallId, { epoch, beforeSeq: baseSeq })
  if (page.epoch !== epoch) {
    void queryClient.invalidateQueries({ queryKey, exact: true })
    return 'stopped'
  }
  // Frames or another read may have replaced the panel during the request. New frames do no harm
  // as long as epoch and baseSeq are the same, and using the current panel keeps them.
  const panel = cachedPanel(reader, toolCallId)
  const isSame = panel?.stream.epoch === epoch && panel.stream.baseSeq === baseSeq
  // A page that reaches no further back is refused, or a caller that loads until 'complete' could
  // ask for it forever.
  if (!isSame || (page.earlier?.beforeSeq ?? 0) >= baseSeq) return 'stopped'

  const { stream } = panel
  const base = baseOf(page)
  // Earlier entries can't be put in front of a state that is already folded, so all rows are
  // merged by number and folded again.
  const window = {
    epoch,
    ...base,
    rows: rowsMergedBySeq(base.closure, page.updates, stream.rows?.toArray() ?? []),
    subagentSteps: mergeSubagentSteps(stream.subagentSteps, page.subagentSteps),
  }
  const next: SubagentPanelData = { ...panel, stream: buildPanel(sessionId, window, stream.lastSeq) }
  queryClient.setQueryData(queryKey, next)
  return base.baseSeq > 0 ? 'loaded' : 'complete'
}

/** The frames that came while a panel was read again, by panel. */
const keptFrames = new Map<string, SessionStreamFrame[]>()

/** Passes a frame to all panels of its session. */
export function receiveSubagentPanelFrame(queryClient: QueryClient, frame: SessionStreamFrame): void {
  const { sessionId } = frame
  const panels = queryClient.getQueryCache().findAll({ queryKey: queryKeys.subagentPanels(sessionId) })
  for (const { queryHash, queryKey, state } of panels) {
    // A list under this hash means that the panel is being read again, so the frame waits instead
    // of starting another read.
    const kept = keptFrames.get(queryHash)
    const panel = state.data as SubagentPanelData | undefined
    if (kept) kept.push(frame)
    else if (panel && !takeIn(queryClient, queryKey, panel, frame))
      void readAgain(queryClient, queryHash, queryKey, frame)
  }
}

/** Applies a frame to a panel; answers false when the panel has to be read again. */
function takeIn(queryClient: QueryClient, queryKey: QueryKey, panel: SubagentPanelData, frame: SessionStreamFrame) {
  // An empty panel is read again once at most, and only when a step names its tool call, the last
  // part of the query key, as parent. Other frames count as dealt with.
  if (!panel.served) {
    const { update } = frame
    const parent = update.type === 'session_update' ? parentToolCallOf(update.update._meta) : undefined
    return panel.retried || parent === undefined || parent !== queryKey.at(-1)
  }
  const applied = applySessionStreamFrame(panel.stream, frame)
  if (applied.kind === 'applied') queryClient.setQueryData(queryKey, { ...panel, stream: applied.state })
  return applied.kind === 'applied' || applied.kind === 'duplicate'
}

async function readAgain(queryClient: QueryClient, hash: string, queryKey: QueryKey, frame: SessionStreamFrame) {
  // The list is set before the first await, so frames that follow at once are already kept. With
  // cancelRefetch off, a fetch that is already running is joined and not started anew.
  keptFrames.set(hash, [frame])
  await queryClient.invalidateQueries({ queryKey, exact: true }, { cancelRefetch: false })
  const kept = keptFrames.get(hash) ?? []
  keptFrames.delete(hash)
  // A frame that still doesn't fit is reached by the read that the next frame asks for.
  for (const each of kept) {
    // Each applied frame replaces the panel, so it is fetched again every time. Frames that the
    // read already covered turn out as duplicates and change nothing.
    const panel = queryClient.getQueryData<SubagentPanelData>(queryKey)
    if (panel?.served) takeIn(queryClient, queryKey, panel, each)
  }
}
