import type { ConversationFoldOptions } from '../folding/conversation-fold.ts'
import type { InsightsEvent, SessionEventSource } from '../folding/events.ts'

export interface SessionListing {
  sessionId: string
  /** A text that differs whenever there is something new to read. Null when there is nothing to read. */
  fingerprint: string | null
  source: SessionEventSource
  /** Milliseconds. */
  activeAt: number
}

/** What a source needs for reading a session. */
export interface SessionReading extends Pick<ConversationFoldOptions, 'vocabulary' | 'root' | 'paths'> {
  /** Whether the session's stored data are deleted next, so that they must be read before the first wait. */
  atOnce?: boolean
}

/** A turn from which on a session can be read again. */
export interface TailStart {
  turnKey: number
  /** The position that the source gave with the start of the turn. */
  position: unknown
}

/** A kind of place from which sessions are read. */
export interface SessionSource {
  /** A number that grows with every change of the source's sessions. */
  mark(): number
  /** The sessions with news since a mark, and possibly others. With an id, only that session. */
  listSessions(since: number | null, sessionId?: string): SessionListing[] | Promise<SessionListing[]>
  read(sessionId: string, reading: SessionReading): Promise<InsightsEvent[]>
  /**
   * Reads a session from a turn on. Null when that isn't possible any more. A source without this method always reads
   * whole sessions.
   */
  readTail?(sessionId: string, reading: SessionReading, tail: TailStart): Promise<InsightsEvent[] | null>
}
