/*
 * Sends a person's reply to the agent and decides whether a failed call really failed. The hook
 * adds a prompt id and hands over to `sendReviewReply`, which needs no React and can be tested
 * alone. When the call throws, the comments are read again and searched for that prompt id before
 * the person is told of a failure.
 */
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useCallback } from 'react'
import type { ReviewReplyInput } from '#contract/requests/signatures.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useFormPromptIds } from '#ui/session/view/actions/prompts.ts'
import { hasArrivedAnyway } from './arrived-anyway.ts'
import { reviewItemsQuery } from './review-items.ts'

export type SendReviewReply = (reply: Omit<ReviewReplyInput, 'promptId'>) => Promise<boolean>

/** Sends a reply. Answers false when that failed, which the person was told. */
export function useSendReviewReply(): SendReviewReply {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const promptIds = useFormPromptIds()
  return useCallback(
    async (reply) => {
      // The JSON array keeps the three parts apart, so different replies can't run together into
      // one key.
      const promptId = promptIds.idOf(JSON.stringify([reply.itemId, reply.sessionId, reply.body]))
      const isSent = await sendReviewReply({ client, queryClient }, { ...reply, promptId })
      // After a failure the ids are kept.
      if (isSent) promptIds.forget()
      return isSent
    },
    [client, queryClient, promptIds],
  )
}

export async function sendReviewReply(
  { client, queryClient }: { client: Pick<BackendClient, 'agent' | 'app'>; queryClient: QueryClient },
  reply: ReviewReplyInput,
): Promise<boolean> {
  const hasArrived = async () => {
    // Zero stale time forces a fresh read, since cached comments may predate the reply.
    const items = await queryClient.fetchQuery({ ...reviewItemsQuery(client, reply.taskId), staleTime: 0 })
    const replies = items.find(({ id }) => id === reply.itemId)?.replies ?? []
    return replies.some((each) => each.promptId === reply.promptId)
  }
  try {
    await client.agent.sendReviewReply(reply)
    return true
  } catch (error) {
    if (await hasArrivedAnyway(error, hasArrived)) return true
    const reason = error instanceof Error ? error.message : ''
    toast.error({ title: translate('changesOverlay.sendReplyFailed', { reason }) })
    return false
  }
}
