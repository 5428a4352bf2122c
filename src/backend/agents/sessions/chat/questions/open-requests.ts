import type { PlanDecision } from '#backend/agents/adapters/members/chat.ts'
import type { PermissionOption } from '#common/session/acp.ts'
import type { ElicitationResponse, ElicitationSchema } from '#backend/agents/sessions/content/elicitation.ts'

/** A tool that the agent asks to run; its request stands until it is answered. */
export interface OpenPermission {
  toolCallId: string
  options: readonly PermissionOption[]
  resolve(response: PermissionResponse): void
}

export interface PermissionResponse {
  outcome: { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' }
}

export interface OpenElicitation {
  schema: ElicitationSchema
  message: string
  timeout?: NodeJS.Timeout
  /** The answer in the agent's own form, when it asked through a method of its own. */
  wireResponse?(response: ElicitationResponse): unknown
}

export interface HeldPlanReview {
  /** The tool call that holds the plan. */
  sourceId: string
  wire(decision: PlanDecision): unknown
  resolve(answer: unknown): void
}
