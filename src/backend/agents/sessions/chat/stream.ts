import type { SessionUpdate, TurnOutcome } from '#common/session/updates.ts'
import type { ChatSession } from './state.ts'

/** Adds an update to the stream; everything that a session tells goes through here. */

export function emitUpdate(session: ChatSession, update: SessionUpdate, at = Date.now()): void {
  if (session.isLetGo) return
  observeStreamBoundary(session, update)
  if (session.transport.captureUpdate(update)) return
  session.updates.emit(update, new Date(at).toISOString())
}

/** Adds an update that comes from the agent or tells of it. */
export function emitAgentOutput(session: ChatSession, update: SessionUpdate, at = Date.now()): void {
  session.lastReceivedAt = at
  emitUpdate(session, update, at)
}

/** Runs an effect that reaches beyond the session's own memory, as soon as what led to it is stored. */
export function runEffect(session: ChatSession, effect: () => void): void {
  if (!session.transport.captureEffect(effect)) effect()
}

/** Resolves when what the session has changed so far is stored. */
export function afterCommit(session: ChatSession): Promise<void> {
  return new Promise((resolve) => runEffect(session, resolve))
}

/** Announces that the session's record has changed. */
export function publishState(session: ChatSession): void {
  runEffect(session, session.announceState)
}

const turnNotices: ReadonlySet<string> = new Set(['inbox_wake', 'limit_continue', 'turn_retry'])
const turnWork: ReadonlySet<string> = new Set([
  'user_message_chunk',
  'agent_message_chunk',
  'agent_thought_chunk',
  'tool_call',
  'tool_call_update',
  'compaction_update',
  'compaction_summary_chunk',
])

export function opensTurn(update: SessionUpdate): boolean {
  switch (update.type) {
    case 'user_prompt':
    case 'permission_request':
    case 'elicitation_request':
      return true
    case 'status':
      return turnNotices.has(update.notice?.kind ?? '')
    case 'session_update':
      return turnWork.has(update.update.sessionUpdate)
    default:
      return false
  }
}

export const closesTurn = ({ type }: SessionUpdate) =>
  type === 'turn_closed' || type === 'turn_complete' || type === 'error'

/** Follows whether the transcript stands within a turn. */
export function observeStreamBoundary(session: ChatSession, update: SessionUpdate): void {
  if (closesTurn(update)) {
    session.streamTurnOpen = false
    const endsProcess = update.type === 'error' || (update.type === 'turn_closed' && update.scope === 'process')
    if (endsProcess) session.streamProcessClosed = true
  } else if (opensTurn(update)) {
    session.streamTurnOpen = true
    session.streamProcessClosed = false
    session.hasTranscriptWork = true
  }
}

/** Closes a turn, or all that a process has left open, when the agent has not done so itself. */
export function closeStream(session: ChatSession, scope: 'turn' | 'process', at = Date.now()): void {
  const { historyPersistenceReady, ready, historyEpochPending, hasTranscriptWork } = session
  if (!(historyPersistenceReady || ready) || historyEpochPending || !hasTranscriptWork) return
  if (scope === 'process' ? session.streamProcessClosed : !session.streamTurnOpen) return
  emitUpdate(session, { type: 'turn_closed', scope, outcome: outcomeOf(session, scope) }, at)
}

function outcomeOf({ lastError, lastStopReason }: ChatSession, scope: 'turn' | 'process'): TurnOutcome {
  if (scope === 'process' || lastError) return 'failed'
  if (lastStopReason === 'end_turn') return 'completed'
  return lastStopReason === 'cancelled' ? 'interrupted' : 'failed'
}
