import { isToolUpdate } from '#common/session/acp.ts'
import { planReviewMeta, readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What an update does to a request of the agent. */
export interface RequestMark {
  requestId: string
  /** The kind of request that the update opens; null when it settles one. */
  opens: 'permission' | 'elicitation' | 'plan' | null
  /** The tool call of a plan under review. */
  toolCallId?: string
}

export function requestMarkOf(entry: SessionUpdate): RequestMark | undefined {
  switch (entry.type) {
    case 'permission_request':
      return { requestId: entry.requestId, opens: 'permission' }
    case 'elicitation_request':
      return { requestId: entry.requestId, opens: 'elicitation' }
    case 'permission_resolved':
    case 'elicitation_resolved':
      return { requestId: entry.requestId, opens: null }
    case 'session_update': {
      const { update } = entry
      if (!isToolUpdate(update)) return undefined
      const review = readPlanReviewMark(update._meta)
      const { toolCallId } = update
      return review && { requestId: review.requestId, opens: review.outcome ? null : 'plan', toolCallId }
    }
    default:
      return undefined
  }
}

/** Settles an open request whose agent is gone. */
export function abandonmentOf({ requestId, opens, toolCallId = '' }: RequestMark): SessionUpdate {
  if (opens === 'permission') return { type: 'permission_resolved', requestId, outcome: 'abandoned' }
  if (opens === 'elicitation') return { type: 'elicitation_resolved', requestId, outcome: 'abandoned' }
  const _meta = planReviewMeta({ requestId, outcome: 'cancelled' })
  return {
    type: 'session_update',
    update: { sessionUpdate: 'tool_call_update', toolCallId, status: 'failed', _meta },
  }
}
