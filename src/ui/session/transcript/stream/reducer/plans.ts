/*
 * Keeps the versions of the agent's plan in `plans`, the newest last, as text chunks, plan updates
 * and tool calls report them. Whatever the source, a new text goes through `writePlan`, which
 * decides between replacing the newest version and adding one. Edits of the plan file wait in
 * `pendingPlanFileEdits` under their tool call's id and change the plan once the call has
 * finished. The review state is kept beside the versions and refers to them by `sourceId`.
 */
import { planTextOfToolCall, type FileEdit } from '#common/agents/tool-input.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate, ToolCallUpdate } from '#common/session/acp.ts'
import { editsPlanFile, planFileOf, planTextOf, readPlanCall, type PlanCall } from '#common/session/plan-call.ts'
import { readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { PlanRevision, ToolCallEntry } from '../entries.ts'
import { withMember, withoutKey, type StreamEdit } from './stream-edit.ts'

/** Tracks the agent's plan through its updates. `before` is the row of the tool call that an update is about. */
export function applyPlanUpdate(edit: StreamEdit, update: AcpSessionUpdate, before?: ToolCallEntry): void {
  switch (update.sessionUpdate) {
    case 'agent_message_chunk': {
      const piece = planTextOf(update)
      if (piece) growPlan(edit, piece.sourceId, piece.text)
      return
    }
    case 'plan_update': {
      const { plan } = update
      if (plan.type !== 'markdown') return
      edit.set({ planFilePath: planFileOf(update) ?? edit.state.planFilePath })
      return writePlan(edit, { sourceId: plan.planId, markdown: plan.content })
    }
    case 'plan_removed':
      // This removes every version from that source, not just the newest.
      return edit.set({ plans: edit.state.plans.filter(({ sourceId }) => sourceId !== update.planId) })
    case 'tool_call':
    case 'tool_call_update':
      return applyPlanCall(edit, update, before)
    default:
  }
}

function growPlan(edit: StreamEdit, sourceId: string, text: string): void {
  const latest = edit.state.plans.at(-1)
  // Text is added to the newest version only if it has the same source. 'A' and then 'B' from one
  // source give one version 'AB', from two sources two versions.
  writePlan(edit, { sourceId, markdown: latest?.sourceId === sourceId ? latest.markdown + text : text })
}

/** Adds a version of the plan, or replaces the version from the same source. */
function writePlan(edit: StreamEdit, revision: PlanRevision): void {
  const { plans } = edit.state
  const latest = plans.at(-1)
  // An unchanged text must not produce a new array. Only the newest version is compared, so the
  // sources a, b, a give three versions.
  if (latest?.sourceId === revision.sourceId && latest.markdown === revision.markdown) return
  edit.set({ plans: [...(latest?.sourceId === revision.sourceId ? plans.slice(0, -1) : plans), revision] })
}

function applyPlanCall(edit: StreamEdit, update: ToolCallUpdate, before: ToolCallEntry | undefined): void {
  const call = readPlanCall(update)
  const { toolCallId: sourceId } = call
  const { planToolCallIds } = edit.state
  // Once a call has declared a plan, its id is remembered, because its later updates may no longer
  // say so.
  if (!call.declaresPlan && !planToolCallIds.has(sourceId)) return applyPlanFileEdit(edit, call, update)

  edit.set({
    planToolCallIds: withMember(planToolCallIds, sourceId),
    planFilePath: call.planFilePath ?? edit.state.planFilePath,
  })
  followReview(edit, update)
  const markdown = proposedPlanOf(update, before)
  if (markdown === null) return
  writePlan(edit, { sourceId, markdown })
  const pending = [...edit.state.pendingPlanFileEdits]
  // Edits that began before this proposal are tied to it. When they finish, they then change this
  // version instead of adding another.
  if (pending.some(([, { proposalId }]) => proposalId === null)) {
    const withProposal = pending.map(
      ([id, { edit: fileEdit, proposalId }]) => [id, { edit: fileEdit, proposalId: proposalId ?? sourceId }] as const,
    )
    edit.set({ pendingPlanFileEdits: new Map(withProposal) })
  }
}

/**
 * The plan that a tool call proposes. A call whose input held the plan later shows the person's answer to it, which is
 * no plan.
 */
function proposedPlanOf(update: ToolCallUpdate, before: ToolCallEntry | undefined): string | null {
  // `before` must be the row as it was before this update was applied. Otherwise an input that
  // arrives just now would count as given earlier.
  const isGiven = textOf(recordOf(before?.rawInput)?.plan) !== undefined
  const isGivenAnew = textOf(recordOf(update.rawInput)?.plan) !== undefined
  return isGiven && !isGivenAnew ? null : planTextOfToolCall(update)
}

/** Tracks whether a plan waits for the person's review, as the back end reports. */
function followReview(edit: StreamEdit, { toolCallId: sourceId, _meta }: ToolCallUpdate): void {
  const review = readPlanReviewMark(_meta)
  if (!review) return
  const { requestId, outcome } = review
  // A mark without an outcome means that the review is still open. Any outcome closes it, and
  // 'accepted' also records which plan was approved.
  edit.set({ pendingPlanReview: outcome === undefined ? { sourceId, requestId } : null })
  if (outcome === 'accepted') edit.set({ approvedPlanSourceId: sourceId })
}

/** Applies the agent's edits of the file in which it keeps its plan. */
function applyPlanFileEdit(edit: StreamEdit, call: PlanCall, { status }: ToolCallUpdate): void {
  const { planFilePath, pendingPlanFileEdits, plans, openPlanFileRevision } = edit.state
  const { toolCallId } = call
  const pending = pendingPlanFileEdits.get(toolCallId)
  // The update that reports the end may lack the input, so the edit remembered from an earlier
  // update is used then.
  const given = editsPlanFile(call, planFilePath) ? call.edit : null
  const fileEdit = given ?? pending?.edit
  if (!fileEdit) return
  if (!call.hasFinished) {
    if (!given) return
    const next = { edit: given, proposalId: pending?.proposalId ?? null }
    edit.set({ pendingPlanFileEdits: new Map(pendingPlanFileEdits).set(toolCallId, next) })
    return
  }

  // The pending entry goes first, so that a failed edit, or one without a plan to change, doesn't
  // stay behind.
  edit.set({ pendingPlanFileEdits: withoutKey(pendingPlanFileEdits, toolCallId) })
  const latest = plans.at(-1)
  if (status === 'failed' || !latest) return
  const { sourceId } = latest
  const markdown = applyFileEdit(latest.markdown, fileEdit)
  if (markdown === null || markdown === latest.markdown) return
  // The newest version is replaced if just the outer whitespace differs, if the edit belongs to
  // that proposal, or if an earlier file edit made that version. Otherwise a new one is added:
  // call t1 adds 't1:plan-file', and a later edit by t2 replaces the text of that same version.
  const isSamePlan =
    markdown.trim() === latest.markdown.trim() || pending?.proposalId === sourceId || openPlanFileRevision === sourceId
  if (isSamePlan) return writePlan(edit, { sourceId, markdown })
  const revision = { sourceId: `${toolCallId}:plan-file`, markdown }
  writePlan(edit, revision)
  edit.set({ openPlanFileRevision: revision.sourceId })
}

/** Null when the text to replace isn't there. */
function applyFileEdit(text: string, edit: FileEdit): string | null {
  if (edit.kind === 'write') return edit.content
  const { oldString, newString, replaceAll } = edit
  // Splitting and joining takes both strings literally. Replacing 'a' by 'x' in 'a b a' gives the
  // parts '', ' b ' and '', which become 'x b a', or 'x b x' with `replaceAll`.
  const parts = text.split(oldString)
  if (parts.length === 1) return null
  return replaceAll ? parts.join(newString) : parts[0]! + newString + parts.slice(1).join(oldString)
}
