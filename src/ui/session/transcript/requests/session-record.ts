import { shortenPath } from '#common/text/shorten-path.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'

/** Selects a part of a session's record; undefined for a session that the page doesn't know. */
export const useSessionFacts = <Part>(sessionId: string, select: (session: SessionRecord) => Part): Part | undefined =>
  useAgentSessions(
    (sessions) => {
      const session = sessions.find(({ id }) => id === sessionId)
      return session && select(session)
    },
    { enabled: false },
  ).data

const folderOf = ({ worktreePath }: SessionRecord) => worktreePath

/** Shortens paths by the session's folder. */
export function useShortPath(sessionId: string): (path: string) => string {
  const folder = useSessionFacts(sessionId, folderOf)
  return (path) => shortenPath(path, folder)
}

const wholeRecord = (session: SessionRecord) => session

export const useSessionRecord = (sessionId: string): SessionRecord | undefined =>
  useSessionFacts(sessionId, wholeRecord)
