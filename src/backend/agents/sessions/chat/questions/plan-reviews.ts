/*
 * Shows plans as tool calls of the kind `switch_mode`, in one of two ways. A held plan is an open
 * question: its request id links the entry in `heldPlanReviews`, the mark on the tool call and the
 * later update that closes it, and the agent waits until `endReview` resolves its promise. A plan
 * taken from a turn in the plan mode is shown as completed at once, and nobody waits for it.
 */
import { randomUUID } from 'node:crypto'
import type { PlanDecision, PlanReviewRequest } from '#backend/agents/adapters/members/chat.ts'
import { lastAgentReply } from '#backend/agents/sessions/tracking/agent-replies.ts'
import type { ToolCall } from '#common/session/acp.ts'
import { planReviewMeta, type PlanReviewOutcome } from '#common/session/plan-review-mark.ts'
import { emitAgentOutput, emitUpdate } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { commitAnswer, openQuestion, settleAfterAnswer } from './open-requests.ts'

/** Plans that the agent proposes before it carries them out. */

/** Shows a plan for review. Resolves with the agent's answer once the user has reviewed it. */
export function holdPlanReview(session: ChatSession, request: PlanReviewRequest): Promise<unknown> {
  const { toolCallId: sourceId, title, markdown } = request
  const requestId = session.orbiterRequestId ?? randomUUID()
  const { promise, resolve } = Promise.withResolvers<unknown>()
  // `wire` is called through `request`, so that it keeps its `this`.
  session.heldPlanReviews.set(requestId, { sourceId, wire: (decision) => request.wire(decision), resolve })
  openQuestion(session, { kind: 'plan', requestId, sourceId, summary: title }, () =>
    proposePlan(session, {
      toolCallId: sourceId,
      title,
      status: 'in_progress',
      rawInput: { plan: markdown },
      _meta: planReviewMeta({ requestId }),
    }),
  )
  return promise
}

/** Takes the user's review. False when the plan is no longer under review. */
export function resolvePlanReview(session: ChatSession, requestId: string, decision: PlanDecision): boolean {
  // Every kind other than accept is recorded as a rejection.
  const outcome = decision.kind === 'accept' ? 'accepted' : 'rejected'
  return endReview(session, requestId, decision, outcome, () => settleAfterAnswer(session))
}

/**
 * Ends each held plan without settling the session's state, which is left to the caller.
 */
export function cancelHeldPlanReviews(session: ChatSession, trigger: string): void {
  const requestIds = [...session.heldPlanReviews.keys()]
  if (requestIds.length === 0) return
  for (const requestId of requestIds) endReview(session, requestId, { kind: 'cancel' }, 'cancelled')
  session.logger.info('plan reviews cancelled', { adapterId: session.adapterId, trigger, requestIds })
}

function endReview(
  session: ChatSession,
  requestId: string,
  decision: PlanDecision,
  outcome: PlanReviewOutcome,
  settle: () => void = () => {},
): boolean {
  const review = session.heldPlanReviews.get(requestId)
  if (!review) return false
  const { sourceId: toolCallId, wire, resolve } = review
  // Worked out before anything is taken, so if `wire` throws, the plan stays under review.
  const answer = wire(decision)
  const take = () => {
    resolve(answer)
    // The deletion reports whether the review was still held; if it wasn't, `commitAnswer` skips
    // the update.
    return session.heldPlanReviews.delete(requestId)
  }
  return commitAnswer(session, requestId, answer, take, () => {
    // A tool call has no status for a cancelled plan, so rejected and cancelled both show as
    // failed and the mark's outcome tells them apart.
    const status = outcome === 'accepted' ? 'completed' : 'failed'
    const _meta = planReviewMeta({ requestId, outcome })
    emitUpdate(session, {
      type: 'session_update',
      update: { sessionUpdate: 'tool_call_update', toolCallId, status, _meta },
    })
    settle()
  })
}

/** Shows what an agent said last in its plan mode as a proposed plan: some agents only plan in that mode. */
export function recordPlanModeTurnProposal(session: ChatSession, stopReason: string): void {
  const { source, planModeId } = session.initializedAdapter.planReview ?? {}
  const { currentModeId, turnStartModeId, pendingAttention, updates } = session
  // A turn that only switched to the plan mode on its way doesn't count; an unknown starting mode
  // does.
  const startedInPlanMode = turnStartModeId === undefined || turnStartModeId === planModeId
  const isPlan = source === 'plan-mode-turn' && planModeId !== undefined && currentModeId === planModeId
  // An open question also rules out a plan, as the turn still waits for the user.
  if (!isPlan || !startedInPlanMode || stopReason !== 'end_turn' || pendingAttention.size > 0) return
  const { log } = updates.snapshot()
  const plan = lastAgentReply(log, log.length)
  if (plan.trim() === '') return
  // No tool call of the agent holds this plan, so it gets an id of its own, different for each
  // turn.
  const toolCallId = `orvane-plan-turn:${randomUUID()}`
  proposePlan(session, { toolCallId, title: 'Plan', status: 'completed', rawInput: { plan } })
}

/**
 * The plan is observed before it is shown, so that a later permission request for the same call is
 * recognised as being about a plan.
 */
function proposePlan(session: ChatSession, call: Omit<ToolCall, 'kind'>): void {
  const update = { sessionUpdate: 'tool_call', kind: 'switch_mode', ...call } as const
  session.planProposals.observe(update)
  emitAgentOutput(session, { type: 'session_update', update })
}
