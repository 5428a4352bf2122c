/*
 * Puts an agent's requests for permission or answers into the transcript and settles them in
 * place. A request commits the draft reply and adds an open row; its resolution finds that row by
 * the request id and replaces it with a settled copy. A permission for a call that proposed a plan
 * also becomes the pending plan review, which the same resolution clears.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type {
  ElicitationRequestUpdate,
  ElicitationResolvedUpdate,
  PermissionRequestUpdate,
  PermissionResolvedUpdate,
} from '#common/session/updates.ts'
import type { ElicitationQuestion, TranscriptEntry } from '../entries.ts'
import { commitAssistantDraft } from './assistant-text.ts'
import type { StreamEdit } from './stream-edit.ts'
import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'

export function applyPermissionRequest(edit: StreamEdit, update: PermissionRequestUpdate): void {
  const { requestId, toolCall, options } = update
  // The words so far must become a row first, or the request would stand above them.
  commitAssistantDraft(edit)
  const parentToolCallId = parentToolCallOf(toolCall._meta)
  edit.addRow({
    type: 'permission_request',
    ...edit.startRow('permission'),
    requestId,
    toolCall,
    options,
    resolved: false,
    ...(parentToolCallId && { parentToolCallId }),
  })
  // Some agents ask for the approval of a plan as they ask for a tool.
  const { toolCallId: sourceId } = toolCall
  if (edit.state.planToolCallIds.has(sourceId)) edit.set({ pendingPlanReview: { sourceId, requestId } })
}

export function applyPermissionResolved(edit: StreamEdit, update: PermissionResolvedUpdate): void {
  const { requestId, optionId, outcome } = update
  const place = placeOfRequest(edit, requestId)
  const row = edit.rows[place]
  // An unknown id gives the place -1 and thus no row, so the update is ignored.
  if (row?.type !== 'permission_request') return
  edit.setRow(place, {
    ...row,
    resolved: true,
    ...(optionId !== undefined && { selectedOptionId: optionId }),
    ...(outcome === 'abandoned' && { abandoned: true }),
  })
  if (edit.state.pendingPlanReview?.requestId !== requestId) return
  // An abandoned request without an option matches none, so the review ends without approval.
  const isApproved = row.options.some((option) => option.optionId === optionId && option.kind.startsWith('allow'))
  edit.set({ pendingPlanReview: null, ...(isApproved && { approvedPlanSourceId: row.toolCall.toolCallId }) })
}

export function applyElicitationRequest(edit: StreamEdit, update: ElicitationRequestUpdate): void {
  const { requestId, message, toolCallId, questions } = update
  commitAssistantDraft(edit)
  edit.addRow({
    type: 'elicitation_request',
    ...edit.startRow('question'),
    requestId,
    message,
    questions: Array.isArray(questions) ? questions.filter(isQuestion) : [],
    ...(toolCallId && { toolCallId }),
    resolved: false,
  })
}

/**
 * A question without a list of options is dropped, but its request still gets a row, even with no
 * questions left.
 */
const isQuestion = (value: unknown): value is ElicitationQuestion =>
  textOf(recordOf(value)?.question) !== undefined && Array.isArray(recordOf(value)?.options)

export function applyElicitationResolved(edit: StreamEdit, update: ElicitationResolvedUpdate): void {
  const { requestId, outcome, answers } = update
  const place = placeOfRequest(edit, requestId)
  const row = edit.rows[place]
  if (row?.type !== 'elicitation_request') return
  edit.setRow(place, { ...row, resolved: true, outcome, ...(answers && { answers }) })
}

/**
 * Searches from the end, so the newest row wins if an id occurs twice.
 */
function placeOfRequest({ rows }: StreamEdit, requestId: string): number {
  return rows.findLastIndex((row: TranscriptEntry) => 'requestId' in row && row.requestId === requestId)
}
