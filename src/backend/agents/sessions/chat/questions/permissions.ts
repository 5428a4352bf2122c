import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { editOnDisk } from '#backend/agents/sessions/content/edit-on-disk.ts'
import { sanitizeToolCall } from '#backend/agents/sessions/content/sanitize-update.ts'
import { toPermissionAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import { endsWithSession, similarInSession } from '#common/agents/permission-choices.ts'
import type { SessionAllowance } from '#backend/storage/tables/session-facts.ts'
import { fileEditOfToolInput } from '#common/agents/tool-input.ts'
import { toolIdentityOf } from '#common/agents/tool-identity.ts'
import { isRecord, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolCallUpdate, ToolKind } from '#common/session/acp.ts'
import { readPermissionOptions } from '#common/session/content-forms.ts'
import { nameToolCall } from '../agent/name-tool-call.ts'
import { emitChange } from '../agent/show-change.ts'
import { findToolCall } from '../agent/told-calls.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { commitAnswer, openQuestion, settleAfterAnswer, type PermissionResponse } from './open-requests.ts'

/**
 * Puts an agent's request for permission before the user. Agents sometimes ask without having announced the tool call,
 * and also for a sub-agent that nobody has heard of.
 */
export function requestPermission(session: ChatSession, params: JsonRecord): Promise<PermissionResponse> {
  const { _meta } = params as { _meta?: JsonRecord | null }
  const sent = recordOf(params.toolCall) ?? { toolCallId: '' }
  sanitizeToolCall(sent, session.logger)
  const toolCall = sent as unknown as ToolCallUpdate
  nameToolCall(session, toolCall)
  showRealChange(session, toolCall)
  const forgets = session.initializedAdapter.forgetsAlwaysAllowed === true
  const options = readPermissionOptions(params.options).map((option) =>
    forgets && option.kind === 'allow_always' ? { ...option, name: similarInSession } : option,
  )
  session.wideAnswer = null
  const allowanceKey = allowanceKeyOf(toolCall)
  // One that the person was asked before a restart still stands in the transcript, and waits for their answer.
  const isAsked = session.orbiterRestoredReceivedAt !== undefined
  const allowed = isAsked || allowanceKey === undefined ? undefined : session.allowances.get(allowanceKey)
  const given = options.find(
    (option) => option.kind === allowed && (allowed === 'allow_once' || endsWithSession(option)),
  )
  if (given) return Promise.resolve({ outcome: { outcome: 'selected', optionId: given.optionId } })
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

/**
 * Shows in the request, and in the call's own row, what an edit would change. The agent waits, so the files are still
 * those that it is about to change.
 */
function showRealChange(session: ChatSession, toolCall: ToolCallUpdate): void {
  const { toolCallId } = toolCall
  const announced = findToolCall(session, toolCallId)
  const isChange = toolCall.content?.some(({ type }) => type === 'diff')
  const rawInput = fileEditOfToolInput(toolCall.rawInput) ? toolCall.rawInput : announced?.rawInput
  const asked = { content: isChange ? toolCall.content : announced?.content, rawInput }
  const content = editOnDisk(asked, session.worktreePath)
  if (!content) return
  toolCall.content = content
  if (!announced || isDeepStrictEqual(announced.content, content)) return
  emitChange(session, toolCallId, content)
}

const fileKinds: ReadonlySet<unknown> = new Set(['read', 'edit', 'delete', 'move'] satisfies ToolKind[])

/**
 * Identifies what the user allows for the rest of the session: the same tool on the same thing. Undefined when the
 * agent doesn't say what that is.
 */
function allowanceKeyOf(toolCall: ToolCallUpdate | undefined): string | undefined {
  const tool = toolIdentityOf(toolCall)
  if (tool.kind === 'match') return JSON.stringify(tool.identity)
  // A command tells as its places where it runs and what it reads: others in the same places may do anything.
  const isAboutFiles = fileKinds.has(toolCall?.kind)
  const paths = (isAboutFiles && toolCall?.locations?.map(({ path }) => path)) || []
  const thing = paths.length > 0 ? paths : withoutComment(toolCall)
  return thing ? JSON.stringify([toolCall?.kind, thing]) : undefined
}

/** The call's input without its description: some agents describe the same command in other words each time. */
function withoutComment(toolCall: ToolCallUpdate | undefined): unknown {
  const { rawInput, kind } = toolCall ?? {}
  return kind === 'execute' && isRecord(rawInput) && rawInput.command
    ? { ...rawInput, description: undefined }
    : rawInput
}

/**
 * Takes the user's decision; with `forSession`, they don't want to be asked for the same again. False when the request
 * is no longer open, or never offered this.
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
  const { allowanceKey, isPlan } = request
  const { kind } = option
  // An agent forgets its own options for a session as soon as another process runs it.
  const isAllowance = !isPlan && ((forSession && kind === 'allow_once') || endsWithSession(option))
  return answerPermission(session, requestId, { outcome: { outcome: 'selected', optionId } }, () => {
    emitUpdate(session, { type: 'permission_resolved', requestId, optionId })
    if (isAllowance && allowanceKey !== undefined) {
      session.allowances.set(allowanceKey, kind as SessionAllowance)
      session.callbacks.onAllowed(session)
    }
    if (kind === 'allow_always') session.wideAnswer = { allowanceKey }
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

/** Takes back every open request, so that the agent doesn't wait for an answer that will not come. */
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
