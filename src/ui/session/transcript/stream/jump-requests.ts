import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'
import type { HistoryTarget } from './history/anchored-view.ts'

/** A place in an agent program's own transcript file. */
export interface TranscriptFileAnchor {
  fileId: number
  offset: number
}

/** Asks a session's transcript to show a place of its history. */
export interface JumpRequest {
  anchor: HistoryTarget | TranscriptFileAnchor
  /** The search that led there. */
  query: string
}

export const isFileAnchor = (anchor: JumpRequest['anchor']): anchor is TranscriptFileAnchor => 'fileId' in anchor

/** By session. A request waits a moment for a transcript that is still on its way to the screen. */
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
