import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import type { ChatSending } from '#ui/session/composer/sending/use-chat-sending.ts'
import type { EditOffer } from '#ui/session/transcript/rows/transcript-scope.ts'
import type { TranscriptEntry, UserEntry } from '#ui/session/transcript/stream/entries.ts'
import { cachedStream } from '#ui/session/transcript/stream/history/live-stream.ts'
import { isTurnActive } from '../status/session-facts.ts'

/**
 * Tells for each of the person's prompts whether it can be edited. Undefined for agents that can't go back in a
 * conversation.
 */
export function useEditOffers(
  session: SessionRecord,
  hasQueued: boolean,
  { accepting, beginEdit }: Pick<ChatSending, 'accepting' | 'beginEdit'>,
): ((entry: UserEntry) => EditOffer | null) | undefined {
  const queryClient = useQueryClient()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const isBusy = isTurnActive(session) || hasQueued
  const sessionId = session.id
  const editOfferOf = useCallback(
    (entry: UserEntry): EditOffer | null => {
      const { messages = [], baseSeq = 0 } = cachedStream({ queryClient, sessionId }) ?? {}
      const place = messages.findIndex(({ id }) => id === entry.id)
      if (place === -1 || entry.origin || entry.sourceSeq === undefined) return null
      const unavailable = whyFixed(messages.slice(0, place), baseSeq === 0) ?? (isBusy ? 'busy' : undefined)
      return { ...(unavailable && { unavailable }), onEdit: () => beginEdit(entry) }
    },
    [queryClient, sessionId, isBusy, beginEdit],
  )
  return accepting && agents?.find(({ id }) => id === session.adapterId)?.supportsRewind ? editOfferOf : undefined
}

/**
 * Why a prompt can't be edited. The agent goes back to its last message before the prompt, so there has to be one with
 * an id.
 */
function whyFixed(before: readonly TranscriptEntry[], isWhole: boolean): 'first' | 'history' | undefined {
  const previous = before.findLastIndex(({ type }) => type === 'user')
  if (previous === -1 && isWhole) return 'first'
  const isNamed = before.slice(previous + 1).some((entry) => entry.type === 'assistant' && entry.lastSourceMessageId)
  return isNamed ? undefined : 'history'
}
