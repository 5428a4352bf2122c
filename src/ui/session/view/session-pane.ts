import { createContext } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'

/** The message up to which another session's conversation is taken over. */
export interface SourceBoundary {
  sourceLastSeq: number
  sourceEpoch: string
}

/** The agent and account with which a new session continues. */
export interface SessionTarget {
  adapterId: string
  accountId: string | null
  /** Chat or terminal; without it, the agent's default. */
  strategy?: SessionStrategy | undefined
}

/** What the surrounding view can do for a session. Missing functions aren't offered. */
export interface SessionPane {
  /** Starts another session in the same place, with the same agent unless `target` names another one. */
  onNewSessionFromSource?: (source: SessionRecord, target?: SessionTarget) => void
  /** Opens the composer of a new session that continues this one, with everything but the prompt filled in. */
  openContinuationDraft?: (source: SessionRecord, target?: SessionTarget) => void
  /** Opens the composer of a new session that continues this one from one of its messages. */
  openDraftFromMessage?: (source: SessionRecord, boundary: SourceBoundary) => void
  /** Opens another session, of any task. */
  openSession?: (session: SessionRecord) => void
  /** Called when the shown archived session was restored. */
  onRestored?: (sessionId: string) => void
  /** Opens an archived session of the same task. */
  openArchivedSession?: (sessionId: string) => void
}

export const SessionPaneContext = createContext<SessionPane>({})
