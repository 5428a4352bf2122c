import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** A part of a session's record, from the list that the page has read; nothing for a session that it doesn't know. */
export function useSessionFacts<Part>(sessionId: string, select: (session: SessionRecord) => Part): Part | undefined {
  const { agent } = useBackendClient()
  const { data } = useQuery({
    queryKey: queryKeys.agentSessions(),
    queryFn: () => agent.listSessions(),
    // Whoever lists the sessions reads them.
    enabled: false,
    select: (sessions) => {
      const session = sessions.find(({ id }) => id === sessionId)
      return session && select(session)
    },
  })
  return data
}

const folderOf = ({ worktreePath }: SessionRecord) => worktreePath

/** How a path reads beside the session: from the session's own folder on. */
export function useShortPath(sessionId: string): (path: string) => string {
  const folder = useSessionFacts(sessionId, folderOf)
  return (path) => shortenPath(path, folder)
}

export function shortenPath(path: string, folder: string | undefined): string {
  if (!folder || !path.startsWith(folder)) return path
  const rest = path.slice(folder.length)
  return /^[\\/]./.test(rest) ? rest.slice(1) : path
}

const wholeRecord = (session: SessionRecord) => session

export const useSessionRecord = (sessionId: string): SessionRecord | undefined =>
  useSessionFacts(sessionId, wholeRecord)
