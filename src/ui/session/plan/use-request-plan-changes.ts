import type { RequestAnswer } from '#contract/requests/signatures.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { PermissionRequestEntry } from '#ui/session/transcript/stream/entries.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useFormPromptIds, useSendPrompt } from '#ui/session/view/actions/prompts.ts'
import type { PlanNotes } from './plan-notes.ts'

interface OpenReview {
  requestId: string
  /** The answer that refuses the plan; missing for an agent that offers none. */
  refusal: RequestAnswer | undefined
}

/** The agent's open request to begin with its latest plan. */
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
  // Agents that ask for no permission wait at the plan itself.
  if (!pendingPlanReview || pendingPlanReview.sourceId !== sourceId) return null
  return { requestId: pendingPlanReview.requestId, refusal: { kind: 'plan', decision: { kind: 'reject' } } }
}

/** Sends the person's changes to a plan. When the agent waits for an approval of the plan, that is refused first. */
export function useRequestPlanChanges(sessionId: string) {
  const { agent } = useBackendClient()
  const { data: review = null } = useSessionStream(sessionId, findOpenReview, { enabled: false })
  const { mutateAsync: sendPrompt } = useSendPrompt()
  const promptIds = useFormPromptIds()
  return {
    awaitsReview: review !== null,
    /**
     * Sends the prompt. `notes` identify it when it is tried again, because its closing words may differ the second
     * time.
     */
    requestChanges: async (prompt: string, notes: PlanNotes): Promise<void> => {
      if (review?.refusal) await agent.answerRequest(sessionId, review.requestId, review.refusal)
      await sendPrompt({ sessionId, prompt, promptId: promptIds.idOf(JSON.stringify(notes)) })
      promptIds.forget()
    },
  }
}
