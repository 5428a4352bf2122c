import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { isToolUpdate, type AcpSessionUpdate } from '#common/session/acp.ts'

/** Follows which plan a session shows as its current one. */
export class PlanProposalTracker {
  readonly #declaredToolCallIds = new Set<string>()
  readonly #planCarryingToolCallIds = new Set<string>()
  #latestSourceId: string | null = null

  /** The id of the tool call that holds the current plan, or of the plan itself. */
  get sourceId(): string | null {
    return this.#latestSourceId
  }

  isAboutPlan(toolCallId: string): boolean {
    return this.#declaredToolCallIds.has(toolCallId)
  }

  /** Whether the call is about a plan that the agent has not sent yet. @uncalled */
  awaitsPlan(toolCallId: string): boolean {
    return this.#declaredToolCallIds.has(toolCallId) && !this.#planCarryingToolCallIds.has(toolCallId)
  }

  /** Follows an update. Answers whether another plan became the current one. */
  observe(update: AcpSessionUpdate): boolean {
    if (update.sessionUpdate === 'plan_update') {
      return update.plan.type === 'markdown' && this.#adopt(update.plan.planId)
    }
    if (!isToolUpdate(update)) return false
    const { toolCallId } = update
    if (update.kind === 'switch_mode') this.#declaredToolCallIds.add(toolCallId)
    if (!this.#declaredToolCallIds.has(toolCallId) || planTextOfToolCall(update) === null) return false
    this.#planCarryingToolCallIds.add(toolCallId)
    return this.#adopt(toolCallId)
  }

  #adopt(sourceId: string): boolean {
    const changes = sourceId !== this.#latestSourceId
    this.#latestSourceId = sourceId
    return changes
  }
}
