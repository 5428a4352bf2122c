import { readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What an update does to a request of the agent. */
export interface RequestMark {
  requestId: string
  /** Null: the request is settled. */
  opens: 'permission' | 'elicitation' | 'plan' | null
  /** Of a plan under review. */
  toolCallId?: string
}

/** What only the row itself can tell of what it leaves open. */
export interface RowMark {
  request?: RequestMark
  /** Whether the prompts that it names wait from here on. Absent: it changes nothing of that. */
  queued?: boolean
}

export const rowMarkOf = (update: SessionUpdate): RowMark => ({
  request: requestMarkOf(update),
  queued: queuedMarks[update.type],
})

const queuedMarks: Partial<Record<SessionUpdate['type'], boolean>> = {
  prompt_queued: true,
  prompt_dropped: false,
  user_prompt: false,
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
      if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return undefined
      const review = readPlanReviewMark(update._meta)
      const { toolCallId } = update
      return review && { requestId: review.requestId, opens: review.outcome ? null : 'plan', toolCallId }
    }
    default:
      return undefined
  }
}
