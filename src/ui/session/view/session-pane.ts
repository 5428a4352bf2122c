import { createContext } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'

/** Up to where another session's conversation counts. */
export interface SourceBoundary {
  sourceLastSeq: number
  sourceEpoch: string
}

/** With which agent another session goes on. */
export interface SessionTarget {
  adapterId: string
  accountId: string | null
  /** As a chat or in a terminal; without one, as that agent's sessions usually run. */
  strategy?: SessionStrategy | undefined
}

/** What the place that shows a session can do for it. Whatever is missing is not offered. */
export interface SessionPane {
  /** Begins another session in the same place, with the same agent unless a target says otherwise. */
  onNewSessionFromSource?: (source: SessionRecord, target?: SessionTarget) => void
  /** Opens a composer for a session that goes on from this one, with everything filled in but the prompt. */
  openContinuationDraft?: (source: SessionRecord, target?: SessionTarget) => void
  /** The same, with the conversation only up to one of its messages. */
  openDraftFromMessage?: (source: SessionRecord, boundary: SourceBoundary) => void
  /** Leads to another session, of any task. */
  openSession?: (session: SessionRecord) => void
  /** The archived session that is shown here is back among the others. */
  onRestored?: (sessionId: string) => void
  /** Leads to a session of the same task that was put away. */
  openArchivedSession?: (sessionId: string) => void
}

export const SessionPaneContext = createContext<SessionPane>({})
