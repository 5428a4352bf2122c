import { isBusy, isResting } from '#common/session/state.ts'
import type { HostBeat } from '#backend/agents/adapters/members/chat.ts'
import type { BackgroundWorkEntry } from '#backend/agents/sessions/tracking/background-work.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { takeSessionUpdate } from '../agent/apply-update.ts'
import { flushSteeringWindow } from '../queue/steering-window.ts'
import { applyMode } from '../options/apply-mode.ts'
import { applyCurrentMode, followMode } from '../options/reported-options.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { emitAgentOutput, publishState, runEffect } from '../stream.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import {
  hasLiveDeferredWork,
  settleToolCall,
  syncSubagentActivity,
  settleWorkTheHostNoLongerLists,
} from './deferred-work.ts'
import { withWorkSettled } from './work-settlement.ts'

/** What the program that hosts an agent reports beside the conversation. `at`: when it came, in milliseconds. */
export function applyHostBeat(
  session: ChatSession,
  beat: Exclude<HostBeat, { type: 'session-update' }>,
  at: number,
): void {
  const { services, adapterId, accountId, suppressLoadReplay } = session
  switch (beat.type) {
    case 'subagent-link':
      for (const update of session.subagentLinks.link(beat.signal)) takeSessionUpdate(session, update, at)
      session.transport.persistRecovery()
      return
    case 'rate-limits': {
      const { windows } = beat
      session.hostPushesRateLimits = true
      return runEffect(session, () =>
        services.quotaHolds.ingestObservedRateLimits(adapterId, accountId, windows, Date.now(), session.id),
      )
    }
    case 'model-retry':
      session.retrying = beat.retry
      return publishState(session)
    case 'mode':
      return applyProgramMode(session, beat.modeId)
    case 'host-turn-level':
      if (session.initializedAdapter.reportsHostTurnState && !suppressLoadReplay) {
        applyHostSessionLevel(session, beat.level, at)
      }
      return
    case 'host-conversation':
      return followConversation(session, beat.conversationId)
    case 'background-census':
      return applyCensus(session, readCensus(beat.entries), at)
    case 'subagent-lifecycle':
      return applySubagentLifecycleMessage(session, beat.message, at)
    case 'host-process-started':
      return handleHostProcessStarted(session, at)
  }
}

/**
 * Follows the mode that the program says it is in. A bridge that has not noticed the change is told of it, or it would
 * go on to report the old mode with its other options.
 */
function applyProgramMode(session: ChatSession, modeId: string): void {
  if (session.currentModeId === modeId) return
  followMode(session, () => applyCurrentMode(session, modeId))
  session.transport.persistRecovery()
  publishState(session)
  const isPicked = session.currentModeId !== modeId
  if (!isPicked && session.ready && !session.suppressLoadReplay)
    runEffect(session, () => void applyMode(session, modeId))
}

/** Follows the agent into a new conversation, as when it carries out a plan without what led to it. */
function followConversation(session: ChatSession, conversationId: string): void {
  const { callbacks, conversationId: formerId } = session
  if (formerId === undefined || formerId === conversationId) return
  session.continuedIn = conversationId
  session.transport.persistRecovery()
  runEffect(session, () => callbacks.onConversationReplaced(session, formerId))
}

/** Follows the turns that the host begins by itself, such as when work in the background has ended. */
function applyHostSessionLevel(session: ChatSession, level: string, now: number): void {
  const { hostTurn, state } = session
  if (level === 'busy') {
    if (!hostTurn.noteBusy(session.inFlightPrompt === null, now)) return
    if (session.lastStopReason === 'cancelled') {
      session.lastStopReason = undefined
      session.stoppedBy = undefined
    }
    if (!isResting(state)) return
    setState(session, 'running')
    session.quietHostTurn = { rest: state, compacted: false }
    return
  }
  if (hostTurn.noteIdle() && !session.quietHostTurn?.compacted) session.lastReceivedAt = now
  const isFree = session.pendingPromptCount === 0 && session.pendingAttention.size === 0
  if (isFree && isBusy(session.state) && !hasLiveDeferredWork(session)) settleUndispatched(session)
}

const roles: readonly unknown[] = ['holding', 'detached', 'teammate'] satisfies BackgroundWorkEntry['role'][]

/** Reads the host's list of background work. Entries without an id or a known role are left out. */
function readCensus(entries: unknown): BackgroundWorkEntry[] {
  return (Array.isArray(entries) ? entries : []).flatMap((entry: unknown) => {
    const taskId = isRecord(entry) && textOf(entry.taskId)
    if (!taskId || !roles.includes(entry.role)) return []
    return {
      taskId,
      role: entry.role as BackgroundWorkEntry['role'],
      agent: entry.agent === true,
      ambient: entry.ambient === true,
      description: textOf(entry.description) ?? '',
    }
  })
}

function applyCensus(session: ChatSession, entries: BackgroundWorkEntry[], at: number): void {
  const { tracker, backgroundWork } = session
  withWorkSettled(session, () => {
    tracker.replaceCensus(entries, at)
    for (const work of backgroundWork.values()) work.hostObserved ||= tracker.censusLists(work.backgroundTaskId)
    settleWorkTheHostNoLongerLists(session)
  })
}

function applySubagentLifecycleMessage(session: ChatSession, message: unknown, at: number): void {
  const { subagentLifecycle } = session.initializedAdapter
  if (!subagentLifecycle) return
  session.quietHostTurn = null
  withWorkSettled(session, () => {
    // A task that was announced as a session has a card of its own, and the call that started it was never shown.
    const unshown = [...session.heldSubagentTasks].filter(([taskId]) => session.subagentLinks.hasCardFor(taskId))
    const update = subagentLifecycle.handleLifecycleMessage(session.heldSubagentTasks, message)
    syncSubagentActivity(session, at)
    if (!update || session.suppressLoadReplay) return
    if ('toolCallId' in update && unshown.some(([, toolCallId]) => toolCallId === update.toolCallId)) return
    flushSteeringWindow(session)
    emitAgentOutput(session, { type: 'session_update', update }, at)
  })
}

/** Drops the work of a host that was started anew: it has lost all that it ran. */
function handleHostProcessStarted(session: ChatSession, now: number): void {
  const { hostTurn, heldSubagentTasks, backgroundWork, tracker, callbacks, id } = session
  withWorkSettled(session, () => {
    if (!session.inFlightPrompt) hostTurn.stopFollowing()
    const lost = [...heldSubagentTasks.values()]
    heldSubagentTasks.clear()
    syncSubagentActivity(session, now)
    for (const work of backgroundWork.values()) Object.assign(work, { hostObserved: false, backstopSince: now })
    tracker.hostProcessStarted()
    runEffect(session, () => callbacks.onHostProcessStarted(id))
    if (session.suppressLoadReplay) return
    for (const toolCallId of lost) settleToolCall(session, toolCallId, 'failed', { isSubagent: true })
  })
}
