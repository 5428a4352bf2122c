import type { ConversationFoldOptions } from '../folding/conversation-fold.ts'
import type { InsightsEvent, SessionEventSource } from '../folding/events.ts'

export interface SessionListing {
  sessionId: string
  /** Differs whenever there is something new to read. Null when there is nothing to read. */
  fingerprint: string | null
  source: SessionEventSource
  /** Milliseconds. */
  activeAt: number
}

/** What a source needs to tell what a session did. */
export interface SessionReading extends Pick<ConversationFoldOptions, 'vocabulary' | 'root' | 'paths'> {
  /** What the application stores of the session is deleted next: take it before the first wait. */
  atOnce?: boolean
}

/** A turn from which on a session is read again. */
export interface TailStart {
  turnKey: number
  /** As the source gave it with the start of the turn. */
  position: unknown
}

/** Where sessions can be read from. */
export interface SessionSource {
  /** Grows with the news of its sessions. */
  mark(): number
  /** The sessions with news since a mark, or more; one alone when its id is given. */
  listSessions(since: number | null, sessionId?: string): SessionListing[] | Promise<SessionListing[]>
  read(sessionId: string, reading: SessionReading): Promise<InsightsEvent[]>
  /** Null when the session can't be read from there any more. A source without this one always reads whole. */
  readTail?(sessionId: string, reading: SessionReading, tail: TailStart): Promise<InsightsEvent[] | null>
}
