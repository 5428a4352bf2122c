import { useQuery } from '@tanstack/react-query'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { fileWriters } from '../disk/file-writers.ts'

/** The agent session that changed a file last; nothing when that was somebody else, or nobody knows. */
export function useWriterName(path: string | undefined): string | undefined {
  const sessionId = usePageValue(fileWriters).get(path ?? '')
  const { data } = useQuery({
    ...agentSessionsQuery(useBackendClient()),
    enabled: Boolean(sessionId),
    select: (sessions) => sessions.find(({ id }) => id === sessionId)?.label,
  })
  return sessionId ? data : undefined
}
