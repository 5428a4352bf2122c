import { useEffect, useEffectEvent } from 'react'
import { createRequestChannel } from '#ui/foundation/request-channel.ts'

/** What to look for in a conversation. */
export interface TranscriptFindRequest {
  query: string
}

const findRequests = createRequestChannel<TranscriptFindRequest>({ retain: { ttlMs: 10_000 } })

/** Opens the search in a session's conversation, which may still be on its way to the screen. */
export const requestTranscriptFind = (sessionId: string, request: TranscriptFindRequest): void =>
  findRequests.request(sessionId, request)

/** For the view of a session: of several that show it, one gets each request. */
export function useTranscriptFindRequest(sessionId: string, handler: (request: TranscriptFindRequest) => void): void {
  const handle = useEffectEvent(handler)
  useEffect(
    () =>
      findRequests.answer((key, request) => {
        if (key !== sessionId) return false
        handle(request)
        return true
      }),
    [sessionId],
  )
}
