import { readRetryMeta, readTurnFailed } from '#common/agents/retry-notice.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { isToolUpdate, type AcpSessionUpdate } from '#common/session/acp.ts'
import { lowerAgentPermissionsToOrgCap } from '../options/organisation-cap.ts'
import { applyCurrentMode, applyConfigState, followMode } from '../options/reported-options.ts'
import { ChatSession } from '../state.ts'
import { emitUpdate, emitAgentOutput, publishState, runEffect } from '../stream.ts'
import { noteDeferredWork } from '../work/deferred-work.ts'
import { reportOptions } from './capabilities-snapshot.ts'
import { nameToolCall } from './name-tool-call.ts'
import { showChange } from './show-change.ts'
import { noteToolCall } from './told-calls.ts'
import { adoptTitle, reportedTitle } from './titles.ts'

const turnOutput: ReadonlySet<string> = new Set(['agent_message_chunk', 'agent_thought_chunk', 'tool_call'])

/** While a prompt is being steered into the turn, updates wait until it is known on which side of it they belong. */
export function takeSessionUpdate(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  if (!session.steeringUpdateBuffer || session.suppressLoadReplay) return applySessionUpdate(session, update, at)
  session.steeringUpdateBuffer.push({ update, at })
  session.transport.persistRecovery()
}

export function applySessionUpdate(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  if (isToolUpdate(update)) nameToolCall(session, update)
  if (session.suppressLoadReplay) {
    // The agent repeats the conversation. Where nothing is stored of it, that is how its history becomes known.
    if (session.historyEpochPending) emitUpdate(session, { type: 'session_update', update }, at)
    // Some agents list their commands only here.
    if (update.sessionUpdate === 'available_commands_update') followFacts(session, update)
    return
  }
  if (isOfBridge(session, update)) return
  if (isToolUpdate(update)) {
    showChange(session, update)
    noteToolCall(session, update)
  }
  if (takeFailure(session, update)) return
  followRetries(session, update)
  if (session.inFlightPrompt && turnOutput.has(update.sessionUpdate)) session.inFlightPrompt.producedOutput = true
  followFacts(session, update)
  followHostTurn(session, update)
  noteDeferredWork(session, update, at)
  traceQuestions(session, update)
  session.planProposals.observe(update)
  emitAgentOutput(session, { type: 'session_update', update }, at)
  followToolCalls(session, update)
}

function isOfBridge({ initializedAdapter }: ChatSession, update: AcpSessionUpdate): boolean {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return false
  return initializedAdapter.isBridgeMessage?.(update.content.text) ?? false
}

/** Takes what the agent tells of itself, such as its mode, beside the conversation. */
function followFacts(session: ChatSession, update: AcpSessionUpdate): void {
  switch (update.sessionUpdate) {
    case 'available_commands_update':
      session.availableCommands = update.availableCommands
      session.commandsReported.open()
      runEffect(session, () => session.capabilityObserver?.noteCommands(update.availableCommands))
      break
    case 'current_mode_update':
      followMode(session, () => applyCurrentMode(session, update.currentModeId))
      break
    case 'config_option_update': {
      const before = session.configOptions
      followMode(session, () => applyConfigState(session, update.configOptions))
      if (session.ready) runEffect(session, () => reportOptions(session))
      lowerAgentPermissionsToOrgCap(session, before)
      break
    }
    case 'session_info_update': {
      const title = reportedTitle(update.title)
      if (title) adoptTitle(session, title)
      return
    }
    case 'usage_update':
      session.usage = update
      break
    default:
      return
  }
  session.transport.persistRecovery()
  publishState(session)
}

function followRetries(session: ChatSession, update: AcpSessionUpdate): void {
  const notice = readRetryMeta(update._meta)
  const retrying = notice ? (notice.retrying ?? undefined) : undefined
  if (!notice && !turnOutput.has(update.sessionUpdate)) return
  if (retrying === session.retrying) return
  session.retrying = retrying
  publishState(session)
}

/**
 * Takes what an agent says after its turn has failed. That is the reason and no answer, so it is told when the turn
 * ends.
 */
function takeFailure({ inFlightPrompt: turn, transport }: ChatSession, update: AcpSessionUpdate): boolean {
  if (!turn) return false
  const hasFailed = readTurnFailed(update._meta)
  if (hasFailed !== undefined) turn.failure = hasFailed ? '' : undefined
  const isSpeech = update.sessionUpdate === 'agent_message_chunk'
  const reason = isSpeech && turn.failure !== undefined ? textOf(recordOf(update.content)?.text) : undefined
  if (reason !== undefined) turn.failure += reason
  if (reason !== undefined || hasFailed) transport.persistRecovery()
  return reason !== undefined
}

/** Notices whether the agent says or does something in a turn that its host has begun: only then is that turn news. */
function followHostTurn(session: ChatSession, { sessionUpdate }: AcpSessionUpdate): void {
  if (!session.quietHostTurn) return
  if (turnOutput.has(sessionUpdate)) session.quietHostTurn = null
  else if (sessionUpdate === 'compaction_update') session.quietHostTurn.compacted = true
}

/** Follows questions that some agents ask through a tool of their own: they can get lost on their way to the user. */
function traceQuestions({ questionTracer, logger }: ChatSession, update: AcpSessionUpdate): void {
  if (update.sessionUpdate === 'tool_call') questionTracer.noteToolCall(update)
  if (update.sessionUpdate !== 'tool_call_update') return
  const lost = questionTracer.noteToolCallUpdate(update)
  if (lost) logger.warn('a question of the agent never reached the user', { ...lost })
}

const finished: ReadonlySet<unknown> = new Set(['completed', 'failed'])

function followToolCalls(session: ChatSession, update: AcpSessionUpdate): void {
  if (!isToolUpdate(update)) return
  const { toolCallsInFlight } = session
  if (finished.has(update.status)) toolCallsInFlight.delete(update.toolCallId)
  else if (update.sessionUpdate === 'tool_call') toolCallsInFlight.set(update.toolCallId, update.title)
  if (toolCallsInFlight.size === 0) session.handOverParkedQueue()
}
