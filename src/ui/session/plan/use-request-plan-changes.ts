import type { RequestAnswer } from '#contract/requests/signatures.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { PermissionRequestEntry } from '#ui/session/transcript/stream/entries.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useFormPromptIds, useSendPrompt } from '#ui/session/view/actions/prompts.ts'
import type { PlanNotes } from './plan-notes.ts'

interface OpenReview {
  requestId: string
  /** Missing for an agent that offers no way to refuse. */
  refusal: RequestAnswer | undefined
}

/** What the agent asks for its latest plan: whether it may go on with it. */
function findOpenReview({ messages, pendingPlanReview, plans }: SessionStreamState): OpenReview | null {
  const sourceId = plans.at(-1)?.sourceId
  const request = messages.findLast(
    (entry): entry is PermissionRequestEntry =>
      entry.type === 'permission_request' && !entry.resolved && entry.toolCall.toolCallId === sourceId,
  )
  if (request) {
    const option = request.options.find(({ kind }) => kind.startsWith('reject'))
    return { requestId: request.requestId, refusal: option && { kind: 'permission', optionId: option.optionId } }
  }
  // Other agents wait at the plan itself.
  if (!pendingPlanReview || pendingPlanReview.sourceId !== sourceId) return null
  return { requestId: pendingPlanReview.requestId, refusal: { kind: 'plan', decision: { kind: 'reject' } } }
}

/** Sends the person's changes to a plan. An agent that waits for their word on it hears first that it may not begin. */
export function useRequestPlanChanges(sessionId: string) {
  const { agent } = useBackendClient()
  const { data: review = null } = useSessionStream(sessionId, findOpenReview, { enabled: false })
  const { mutateAsync: sendPrompt } = useSendPrompt()
  const promptIds = useFormPromptIds()
  return {
    awaitsReview: review !== null,
    /** The prompt's closing words may be others the second time, but not what the person has to say. */
    requestChanges: async (prompt: string, notes: PlanNotes): Promise<void> => {
      if (review?.refusal) await agent.answerRequest(sessionId, review.requestId, review.refusal)
      await sendPrompt({ sessionId, prompt, promptId: promptIds.idOf(JSON.stringify(notes)) })
      promptIds.forget()
    },
  }
}
