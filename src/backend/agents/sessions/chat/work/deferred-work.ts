import { trackBackgroundToolCall } from '#backend/agents/sessions/tracking/background-tool-calls.ts'
import { ownMetaKey, parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { isToolUpdate, type AcpSessionUpdate, type ToolCallStatus } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'

/**
 * Follows work that goes on after the agent has answered. Some of it holds the turn: the session rests only after that
 * has ended. The rest is done in the background while the session rests.
 */

/** Whether some work keeps a finished turn from ending. */
export const hasHeldWork = ({ heldSubagentTasks, tracker }: ChatSession) =>
  heldSubagentTasks.size > 0 || tracker.heldCount() > 0

/** Whether some work keeps a finished turn from ending, or the agent goes on by itself. */
export const hasLiveDeferredWork = (session: ChatSession) => hasHeldWork(session) || session.hostTurn.holds()

/** Whether sub-agents work on, so that what the session has to tell isn't complete. */
export function hasDetachedAgents({ tracker }: ChatSession): boolean {
  return tracker.census.values().some(({ role, agent, ambient }) => role === 'detached' && agent && !ambient)
}

const finished: ReadonlySet<unknown> = new Set(['completed', 'failed'])

/** Follows what an update of the agent tells of work beside the turn. */
export function noteDeferredWork(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  noteSignOfLife(session, update, at)
  if (!isToolUpdate(update)) return
  const { backgroundWork, tracker, logger } = session
  const { toolCallId } = update
  const wasKnown = backgroundWork.has(toolCallId)
  trackBackgroundToolCall(backgroundWork, update, at)
  const work = backgroundWork.get(toolCallId)
  if (!work) return
  if (!wasKnown) {
    // Hosts list it before its call says what it left running.
    work.hostObserved = tracker.censusLists(work.backgroundTaskId)
    const description = textOf(recordOf(update.rawInput)?.description) ?? textOf(update.title)
    syncShellClaims(session, {
      [work.backgroundTaskId]: description ?? session.toolCallsInFlight.get(toolCallId) ?? '',
    })
  }
  if (finished.has(update.status) && work.outputPath === null && !session.unprobableWorkReported) {
    session.unprobableWorkReported = true
    logger.warn('background work has no probeable output path', { backgroundTaskId: work.backgroundTaskId })
  }
}

/** Notes a sign of life of a sub-agent: anything that is reported under its own tool call or beside it. */
function noteSignOfLife(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  const { _meta: meta } = update
  for (const id of [parentToolCallOf(meta), 'toolCallId' in update && update.toolCallId]) {
    if (typeof id === 'string' && session.subagentLastSeenAt.has(id)) session.subagentLastSeenAt.set(id, at)
  }
}

/** Shows the shells that the session's tool calls have left running as background work. */
export function syncShellClaims(
  { backgroundWork, tracker }: ChatSession,
  descriptions: Record<string, string> = {},
): void {
  const taskIds = [...backgroundWork.values()].map(({ backgroundTaskId }) => backgroundTaskId)
  tracker.claimShells(taskIds.map((taskId) => ({ taskId, description: descriptions[taskId] ?? '' })))
}

/** Drops all work that the agent had begun, because it is gone. */
export function dropWorkOfAgent(session: ChatSession): void {
  session.heldSubagentTasks.clear()
  session.subagentLastSeenAt.clear()
  session.tracker.reset()
}

/** Follows which sub-agents hold the turn open, and when each last gave a sign of life. */
export function syncSubagentActivity(session: ChatSession, now: number): void {
  const { subagentLastSeenAt, toolCallsInFlight } = session
  const held = new Set(session.heldSubagentTasks.values())
  for (const toolCallId of subagentLastSeenAt.keys()) if (!held.has(toolCallId)) subagentLastSeenAt.delete(toolCallId)
  for (const toolCallId of held) {
    if (!subagentLastSeenAt.has(toolCallId)) subagentLastSeenAt.set(toolCallId, now)
    // The agent takes prompts while a sub-agent works.
    toolCallsInFlight.delete(toolCallId)
  }
}

/** Ends a tool call of which the agent says nothing more, so that it isn't shown as running for ever. */
export function settleToolCall(
  session: ChatSession,
  toolCallId: string,
  status: ToolCallStatus,
  { isSubagent = false } = {},
): void {
  const own = { ...(isSubagent && { subagent: true }), ...(status === 'failed' && { interrupted: true }) }
  const _meta = Object.keys(own).length > 0 ? { [ownMetaKey]: own } : undefined
  emitUpdate(session, {
    type: 'session_update',
    update: { sessionUpdate: 'tool_call_update', toolCallId, status, ...(_meta && { _meta }) },
  })
}

/** Ends the work that the host has listed once and no longer lists. */
export function settleWorkTheHostNoLongerLists(session: ChatSession): void {
  // What the agent says while it is handed a prompt isn't applied yet, so the list may be ahead.
  if (session.steeringUpdateBuffer) return
  const { tracker, backgroundWork } = session
  for (const [toolCallId, { backgroundTaskId, hostObserved }] of backgroundWork) {
    if (!hostObserved || tracker.censusLists(backgroundTaskId)) continue
    backgroundWork.delete(toolCallId)
    settleToolCall(session, toolCallId, 'completed')
  }
  syncShellClaims(session)
}
