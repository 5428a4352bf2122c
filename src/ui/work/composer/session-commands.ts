import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { AvailableCommand } from '#common/session/acp.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export interface KnownCommands {
  commands: readonly AvailableCommand[] | undefined
  /** The commands are being read, and none are known yet. */
  pending: boolean
}

/** The slash commands that a running session reports. Without a `version` nothing is read. */
export function useSessionCommands(
  sessionId: string,
  version: number | undefined,
  { enabled = true }: { enabled?: boolean } = {},
): KnownCommands {
  const { agent } = useBackendClient()
  const { data, isFetching } = useQuery({
    queryKey: queryKeys.sessionCommands(sessionId, version ?? 0),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getSessionCommands(sessionId),
    enabled: version !== undefined && enabled,
    // Until the answer comes, older commands of the same session are better than none.
    placeholderData: (before, query) =>
      query && queryKeyMatchers.sessionCommands.parse(query.queryKey)?.sessionId === sessionId
        ? keepPreviousData(before)
        : undefined,
  })
  const commands = version === undefined ? undefined : data?.commands
  return { commands, pending: version !== undefined && !commands && isFetching }
}
