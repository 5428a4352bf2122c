/*
 * Finds out what a session's agent is waiting for and turns it into short views for other agents.
 * There are two sources: log entries, replayed by `pendingSessionRequests` and shaped by `viewOf`,
 * and the session record, from which `hookPendingRequest` takes at most one request reported by
 * hooks. Both end in `PendingRequestView`. Nothing is kept between calls, so the log has to be
 * passed with the entries that opened a request as well as those that closed it.
 */
import { isRecord, listOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { PermissionAttention } from '#common/session/attention.ts'
import { readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ElicitationRequestUpdate, PermissionRequestUpdate, SessionUpdate } from '#common/session/updates.ts'
import { clipText } from '#common/text/clip-text.ts'
import { toPermissionAttention, toolInputText } from '#backend/agents/sessions/tracking/pending-attention.ts'

export type PlanToolCall = Extract<AcpSessionUpdate, { sessionUpdate: 'tool_call' }>

/** Something for which the agent of a chat waits, as the chat's log tells it. */
export type PendingSessionRequest =
  | PermissionRequestUpdate
  | ElicitationRequestUpdate
  | { type: 'plan_review'; requestId: string; toolCall: PlanToolCall }

/** The requests that are still open at the end of these log entries, in the order in which they were first asked. */
export function pendingSessionRequests(entries: readonly { update: SessionUpdate }[]): PendingSessionRequest[] {
  // Keyed by request id, because a Map keeps a key's place when its value is replaced. Requests
  // asked in the order p, r, q, r come out as p, r, q, with the newer content for r. One that was
  // resolved and is asked again goes to the end.
  const open = new Map<string, PendingSessionRequest>()
  for (const { update } of entries) {
    switch (update.type) {
      case 'permission_request':
      case 'elicitation_request':
        open.set(update.requestId, update)
        break
      case 'permission_resolved':
      case 'elicitation_resolved':
        open.delete(update.requestId)
        break
      case 'session_update':
        followPlanReview(open, update.update)
    }
  }
  return [...open.values()]
}

/**
 * A plan review has no update type of its own; it is recognised by a mark in the `_meta` of a tool
 * call. Updates without that mark change nothing.
 */
function followPlanReview(open: Map<string, PendingSessionRequest>, toolCall: AcpSessionUpdate): void {
  const mark = readPlanReviewMark(toolCall._meta)
  if (!mark) return
  const { requestId, outcome } = mark
  // An outcome closes the review whichever kind of update carries it. Without one, only a
  // `tool_call` opens it, since a later `tool_call_update` is not a `PlanToolCall` and must leave
  // the stored call in place.
  if (outcome) open.delete(requestId)
  else if (toolCall.sessionUpdate === 'tool_call') open.set(requestId, { type: 'plan_review', requestId, toolCall })
}

/** How agents are shown something for which another agent waits. */
export type PendingRequestView =
  | PermissionAttention
  | { kind: 'permission'; title: string; command: string; requestId?: string }
  | { kind: 'question'; questions: unknown[]; requestId?: string; message?: string; expiresAt?: unknown }
  | { kind: 'plan'; title: string; requestId?: string }

const maxTitleLength = 300
const maxCommandLength = 500
const maxMessageLength = 500
const maxQuestionLength = 300
const maxOptionLabelLength = 120
const maxOptionDescriptionLength = 300

export const acpPendingRequests = (entries: readonly { update: SessionUpdate }[]): PendingRequestView[] =>
  pendingSessionRequests(entries).map(viewOf)

function viewOf(request: PendingSessionRequest): PendingRequestView {
  const { requestId } = request
  switch (request.type) {
    case 'permission_request':
      return toPermissionAttention(requestId, request)
    case 'plan_review':
      return { kind: 'plan', requestId, title: clipText(request.toolCall.title, maxTitleLength) }
    case 'elicitation_request': {
      // `expiresAt` is left out when undefined, so that the view has no empty key.
      const { message, questions, expiresAt } = request
      return {
        kind: 'question',
        requestId,
        message: clipText(message, maxMessageLength),
        questions: listOf(questions).map(shortenQuestion),
        ...(expiresAt !== undefined && { expiresAt }),
      }
    }
  }
}

/**
 * Works on unchecked data: a question that is no record passes through as it is, and fields other
 * than the text and the options are kept. Entries of `options` that are no records are dropped.
 */
function shortenQuestion(question: unknown): unknown {
  if (!isRecord(question)) return question
  const { question: text, options } = question
  return {
    ...question,
    ...(typeof text === 'string' && { question: clipText(text, maxQuestionLength) }),
    ...(Array.isArray(options) && { options: options.filter(isRecord).map(shortenOption) }),
  }
}

/**
 * Builds a new object, so any field of an option besides its label and description is lost. A
 * label that yields no text becomes an empty string.
 */
const shortenOption = ({ label, description }: Record<string, unknown>) => ({
  label: clipText(textOf(label) ?? '', maxOptionLabelLength),
  ...(typeof description === 'string' && { description: clipText(description, maxOptionDescriptionLength) }),
})

/** Something for which an agent program in a terminal waits, as its hooks tell it. */
export interface HookRequest {
  /** `program` means that the program stands still, and says itself why. */
  kind: 'program' | 'permission' | 'question' | 'plan' | (string & {})
  source?: 'acp' | 'hook'
  requestId?: string
  app?: string
  message?: string
  reason?: string
  toolName?: string
  toolInput?: unknown
  toolCall?: unknown
  summary?: string
  questions?: unknown[]
  options?: unknown[]
}

/**
 * A pending request from a hook wins over `blockedOn`, which is used without a look at its source.
 */
export function findHookRequest({ pendingRequests, blockedOn }: SessionRecord): HookRequest | undefined {
  return pendingRequests?.find(({ source }) => source === 'hook') ?? blockedOn
}

const programTitle = 'The program asks for permission'
const programQuestion = 'The program waits for an answer in its terminal.'
const planTitle = 'A plan to review'

export function hookPendingRequest(record: SessionRecord): PendingRequestView | undefined {
  const request = findHookRequest(record)
  if (!request) return undefined
  const { kind, requestId, app, message = '', reason, toolName = '', toolInput, summary, questions } = request
  // Spread into the views below, so that `requestId` is absent rather than undefined.
  const named = { ...(requestId !== undefined && { requestId }) }
  switch (kind) {
    case 'program': {
      // Here `||` lets an empty app name fall back to the stock title too.
      if (reason === 'permission') {
        return { kind: 'permission', title: app || programTitle, command: clipText(message, maxCommandLength) }
      }
      const question = clipText(message, maxQuestionLength) || programQuestion
      return { kind: 'question', questions: [{ question, options: [], multiSelect: false }] }
    }
    case 'plan':
      return { kind: 'plan', ...named, title: textOf(summary) ?? planTitle }
    case 'permission':
      return {
        kind: 'permission',
        title: toolName,
        command: clipText(toolInputText(toolInput), maxCommandLength),
        ...named,
      }
    // Takes `question` and also any kind not known here, since `kind` may be any string.
    default:
      return { kind: 'question', questions: listOf(questions), ...named }
  }
}
