import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'
import type { HistoryTarget } from './history/anchored-view.ts'

/** A position in an agent program's own transcript file. */
export interface TranscriptFileAnchor {
  fileId: number
  offset: number
}

/** A request to show a part of a session's history. */
export interface JumpRequest {
  anchor: HistoryTarget | TranscriptFileAnchor
  /** The searched text that led there. */
  query: string
}

export const isFileAnchor = (anchor: JumpRequest['anchor']): anchor is TranscriptFileAnchor => 'fileId' in anchor

/** The requests by session id. They are kept for a moment, because the transcript may only be opening. */
export const jumpRequests = createRequestChannel<JumpRequest>({ retain: { ttlMs: 10_000 } })

export function useJumpRequests(sessionId: string, handler: (request: JumpRequest) => void): void {
  useAnswer(
    jumpRequests,
    (key, request) => {
      if (key !== sessionId) return false
      handler(request)
      return true
    },
    [sessionId],
  )
}
