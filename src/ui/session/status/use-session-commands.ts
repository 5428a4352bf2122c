import { useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { AvailableCommand } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'

/** A menu asks with each key that is typed into it. */
const menuOpenMs = 5000

/**
 * The slash commands that a session's agent takes. A running chat tells its own; any other agent has told them for the
 * folder, or is asked there. Nothing is read before `request` is called, as by a menu that opens.
 */
export function useSessionCommands(session: SessionRecord): { request: () => Promise<readonly AvailableCommand[]> } {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const { adapterId, id, strategy, worktreePath } = session
  const isLiveChat = strategy !== 'terminal' && !isAtRest(session)
  return useMemo(
    () => ({
      async request() {
        if (isLiveChat) {
          const { commands } = await queryClient.fetchQuery({
            queryKey: queryKeys.sessionCommands(id, 0),
            queryFn: () => agent.getSessionCommands(id),
            staleTime: menuOpenMs,
          })
          return commands
        }
        const queryKey = queryKeys.repoAdapterCommands(adapterId, worktreePath)
        const known = await queryClient.fetchQuery({
          queryKey,
          queryFn: async () => {
            const { commands, resolved } = await agent.getRepoCommands(adapterId, worktreePath)
            return resolved ? commands : null
          },
          staleTime: Infinity,
        })
        if (known) return known
        const { commands } = await agent.refreshRepoCommands(adapterId, worktreePath)
        queryClient.setQueryData(queryKey, commands)
        return commands
      },
    }),
    [agent, queryClient, adapterId, id, worktreePath, isLiveChat],
  )
}
