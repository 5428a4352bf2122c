import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#common/json/read.ts'
import type { PermissionOption, ToolCallUpdate } from '#common/session/acp.ts'
import { toPermissionAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { commitAnswer, openQuestion, settleAfterAnswer, type PermissionResponse } from './open-requests.ts'

/**
 * The agent asks whether it may run a tool, sometimes without having announced it, and also for a sub-agent that nobody
 * has heard of.
 */
export function requestPermission(session: ChatSession, params: JsonRecord): Promise<PermissionResponse> {
  const { toolCall, _meta } = params as { toolCall: ToolCallUpdate; _meta?: JsonRecord | null }
  const options = (Array.isArray(params.options) ? params.options : []) as PermissionOption[]
  const requestId = session.orbiterRequestId ?? randomUUID()
  const answer = Promise.withResolvers<PermissionResponse>()
  session.permissions.set(requestId, { toolCallId: toolCall?.toolCallId ?? '', options, resolve: answer.resolve })
  openQuestion(session, toPermissionAttention(requestId, { toolCall, options }), () =>
    emitUpdate(session, { type: 'permission_request', requestId, toolCall, options, ...(_meta && { _meta }) }),
  )
  return answer.promise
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

function answerPermission(
  session: ChatSession,
  requestId: string,
  response: PermissionResponse,
  apply: () => void,
): boolean {
  const open = session.permissions.get(requestId)
  const take = () => {
    open?.resolve(response)
    return session.permissions.delete(requestId)
  }
  return commitAnswer(session, requestId, response, take, apply)
}

/** Takes every open request back, so that the agent doesn't wait for an answer that will not come. */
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
