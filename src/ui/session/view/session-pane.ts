import { createContext } from 'react'
import type { SessionRecord } from '#common/session/record.ts'

/** What the place that shows a session can do for it. Whatever is missing is not offered. */
export interface SessionPane {
  /** Begins another session with the same agent in the same place. */
  onNewSessionFromSource?: (source: SessionRecord) => void
}

export const SessionPaneContext = createContext<SessionPane>({})
