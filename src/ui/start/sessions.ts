import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** The sessions that are not put away, by when the person last wrote to them: that moves no row while agents work. */
export const useSessions = () => {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.agentSessions(),
    queryFn: () => agent.listSessions(),
    select: listOpenSessions,
  })
}

const listOpenSessions = (sessions: readonly SessionRecord[]): SessionRecord[] =>
  sessions.filter(({ archived }) => !archived).toSorted((one, other) => wroteAt(other).localeCompare(wroteAt(one)))

const wroteAt = ({ createdAt, lastSentAt }: SessionRecord) => lastSentAt ?? createdAt
