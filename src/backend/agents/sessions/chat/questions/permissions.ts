import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#common/json/read.ts'
import type { PermissionOption, ToolCallUpdate } from '#common/session/acp.ts'
import { toPermissionAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import type { PermissionResponse } from './open-requests.ts'
import { setState } from '../state-changes.ts'
import { flushSteeringWindow } from '../queue/steering-window.ts'
import { emitUpdate, publishState } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'

/**
 * The agent asks whether it may run a tool. The question stands until it is answered, whatever the agent says about the
 * tool meanwhile, and also when it asks for a sub-agent that nobody has heard of.
 */
export function requestPermission(session: ChatSession, params: JsonRecord): Promise<PermissionResponse> {
  const { toolCall, _meta } = params as { toolCall: ToolCallUpdate; _meta?: JsonRecord | null }
  const options = (Array.isArray(params.options) ? params.options : []) as PermissionOption[]
  const requestId = session.orbiterRequestId ?? randomUUID()
  const isRestored = session.orbiterRestoredReceivedAt !== undefined
  const answer = Promise.withResolvers<PermissionResponse>()
  session.permissions.set(requestId, { toolCallId: toolCall?.toolCallId ?? '', options, resolve: answer.resolve })
  session.pendingAttention.add(toPermissionAttention(requestId, { toolCall, options }))
  if (isRestored) {
    session.pendingAttention.markRestored(requestId)
  } else {
    flushSteeringWindow(session)
    session.lastReceivedAt = Date.now()
    emitUpdate(session, { type: 'permission_request', requestId, toolCall, options, ...(_meta && { _meta }) })
  }
  waitForUser(session)
  return answer.promise
}

/** A question is open. Each one counts as news. */
export function waitForUser(session: ChatSession): void {
  if (session.state === 'waiting') {
    session.lastStateChangeAt = Date.now()
    publishState(session)
  } else {
    setState(session, 'waiting')
  }
}

/** The user has decided. False when the request is no longer open, or never offered this. */
export function resolvePermission(session: ChatSession, requestId: string, optionId: string): boolean {
  const isOffered = session.permissions.get(requestId)?.options.some((option) => option.optionId === optionId)
  if (!isOffered) return false
  return answerPermission(session, requestId, { outcome: { outcome: 'selected', optionId } }, () => {
    emitUpdate(session, { type: 'permission_resolved', requestId, optionId })
    settleAfterAnswer(session)
  })
}

/** The answer is stored first, and `apply` runs with it. */
export function answerPermission(
  session: ChatSession,
  requestId: string,
  response: PermissionResponse,
  apply: () => void,
): boolean {
  let isAnswered = false
  session.transport.commitDecision(requestId, response, () => {
    const open = session.permissions.get(requestId)
    if (!open) return
    isAnswered = true
    session.permissions.delete(requestId)
    session.pendingAttention.remove(requestId)
    open.resolve(response)
    apply()
  })
  return isAnswered
}

/** Takes every open question back, so that the agent doesn't wait for an answer that will not come. */
export function abandonPermissions(session: ChatSession, trigger: string): void {
  const requestIds = [...session.permissions.keys()]
  if (requestIds.length === 0) return
  for (const requestId of requestIds) {
    answerPermission(session, requestId, { outcome: { outcome: 'cancelled' } }, () =>
      emitUpdate(session, { type: 'permission_resolved', requestId, outcome: 'abandoned' }),
    )
  }
  const { adapterId, logger } = session
  logger.info('permissions abandoned', { adapterId, trigger, count: requestIds.length, requestIds })
}

/** One question less: the agent goes on, or the turn that only this kept open is over. */
export function settleAfterAnswer(session: ChatSession): void {
  if (session.pendingAttention.size > 0 || session.state !== 'waiting') return publishState(session)
  if (session.inFlightPrompt || session.toolCallsInFlight.size > 0) setState(session, 'running')
  else settleUndispatched(session)
}
