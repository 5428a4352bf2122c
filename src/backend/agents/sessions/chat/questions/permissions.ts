import { randomUUID } from 'node:crypto'
import { sanitizeToolCall } from '#backend/agents/sessions/content/sanitize-update.ts'
import { toPermissionAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import { similarInSession } from '#common/agents/permission-choices.ts'
import { toolIdentityOf } from '#common/agents/tool-identity.ts'
import { isRecord, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolCallUpdate, ToolKind } from '#common/session/acp.ts'
import { readPermissionOptions } from '#common/session/content-forms.ts'
import { nameToolCall } from '../agent/name-tool-call.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { commitAnswer, openQuestion, settleAfterAnswer, type PermissionResponse } from './open-requests.ts'

/**
 * The agent asks whether it may run a tool, sometimes without having announced it, and also for a sub-agent that nobody
 * has heard of.
 */
export function requestPermission(session: ChatSession, params: JsonRecord): Promise<PermissionResponse> {
  const { _meta } = params as { _meta?: JsonRecord | null }
  const given = recordOf(params.toolCall) ?? { toolCallId: '' }
  sanitizeToolCall(given, session.logger)
  const toolCall = given as unknown as ToolCallUpdate
  nameToolCall(session, toolCall)
  const forgets = session.initializedAdapter.forgetsAlwaysAllowed === true
  const options = readPermissionOptions(params.options).map((option) =>
    forgets && option.kind === 'allow_always' ? { ...option, name: similarInSession } : option,
  )
  const once = options.find(({ kind }) => kind === 'allow_once')
  const allowanceKey = allowanceKeyOf(toolCall)
  // One that the person was asked before a restart still stands in the transcript, and waits for their answer.
  const isAsked = session.orbiterRestoredReceivedAt !== undefined
  if (once && !isAsked && allowanceKey !== undefined && session.allowances.has(allowanceKey)) {
    return Promise.resolve({ outcome: { outcome: 'selected', optionId: once.optionId } })
  }
  const requestId = session.orbiterRequestId ?? randomUUID()
  const answer = Promise.withResolvers<PermissionResponse>()
  const toolCallId = toolCall?.toolCallId ?? ''
  // The call that holds the plan was announced to the last back end.
  if (isAsked && toolCall) session.planProposals.observe({ sessionUpdate: 'tool_call_update', ...toolCall })
  const isPlan = toolCall?.kind === 'switch_mode' || session.planProposals.isAboutPlan(toolCallId)
  session.permissions.set(requestId, { toolCallId, options, isPlan, allowanceKey, resolve: answer.resolve })
  openQuestion(session, toPermissionAttention(requestId, { toolCall, options }), () =>
    emitUpdate(session, { type: 'permission_request', requestId, toolCall, options, ...(_meta && { _meta }) }),
  )
  return answer.promise
}

const fileKinds: ReadonlySet<unknown> = new Set(['read', 'edit', 'delete', 'move'] satisfies ToolKind[])

/** What the user allows for the rest of the session: the same tool on the same thing. Undefined when that isn't told. */
function allowanceKeyOf(toolCall: ToolCallUpdate | undefined): string | undefined {
  const tool = toolIdentityOf(toolCall)
  if (tool.kind === 'match') return JSON.stringify(tool.identity)
  // A command tells as its places where it runs and what it reads: others in the same places may do anything.
  const isAboutFiles = fileKinds.has(toolCall?.kind)
  const paths = (isAboutFiles && toolCall?.locations?.map(({ path }) => path)) || []
  const thing = paths.length > 0 ? paths : withoutComment(toolCall)
  return thing ? JSON.stringify([toolCall?.kind, thing]) : undefined
}

/** Some agents describe the same command in other words each time. */
function withoutComment(toolCall: ToolCallUpdate | undefined): unknown {
  const { rawInput, kind } = toolCall ?? {}
  return kind === 'execute' && isRecord(rawInput) && rawInput.command
    ? { ...rawInput, description: undefined }
    : rawInput
}

/**
 * The user has decided. `forSession`: and does not want to be asked for the same again. False when the request is no
 * longer open, or never offered this.
 */
export function resolvePermission(
  session: ChatSession,
  requestId: string,
  optionId: string,
  { forSession = false } = {},
): boolean {
  const request = session.permissions.get(requestId)
  const option = request?.options.find((offered) => offered.optionId === optionId)
  if (!request || !option) return false
  const { allowanceKey } = request
  if (forSession && option.kind === 'allow_once' && allowanceKey !== undefined) session.allowances.add(allowanceKey)
  return answerPermission(session, requestId, { outcome: { outcome: 'selected', optionId } }, () => {
    emitUpdate(session, { type: 'permission_resolved', requestId, optionId })
    settleAfterAnswer(session)
    if (forSession) session.transport.persistRecovery()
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
