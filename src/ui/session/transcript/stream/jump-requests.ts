import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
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

/** Each transcript takes the requests for its own session. */
export const jumpRequests = new ListenerSet<{ sessionId: string; request: JumpRequest }>()
