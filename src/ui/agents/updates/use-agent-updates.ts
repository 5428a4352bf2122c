/*
 * Reads the versions of the agents' programs and runs their updates. A run is a single mutation
 * over a list of ids, and its key makes it visible through the mutation cache to every component
 * that uses the hook. After each success the restart notice is set off for that agent.
 */
import { queryOptions, useMutation, useMutationState, type MutationState } from '@tanstack/react-query'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useRestartNotice } from './restart-notice.ts'

/** What is known of the versions of all agents' programs. */
export const agentUpdatesQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.adapterUpdates(),
    queryFn: () => agent.listAdapterUpdates(),
    staleTime: Infinity,
  })

/**
 * Used both to start a run and to find it again; if the two differed, `running` would stay empty.
 */
const runnerKey = ['update-agents']

/** Updates one agent after another. The list of updates says which of them failed, and a toast why one couldn't begin. */
export function useAgentUpdateRunner(): { run: (adapterIds: readonly string[]) => void; running: readonly string[] } {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const tellOldSessions = useRestartNotice()
  const { mutate: run } = useMutation({
    mutationKey: runnerKey,
    async mutationFn(adapterIds: readonly string[]) {
      const failures: unknown[] = []
      for (const adapterId of adapterIds) {
        // The handler keeps the error and gives `undefined`, so both checks below are passed over
        // and the loop goes on.
        const result = await agent.upgradeAdapter(adapterId).catch((err: unknown) => void failures.push(err))
        // One cancelled update ends the whole run, including the agents that wait behind it.
        if (result?.stopped === 'cancelled') break
        // Not awaited, so the next update doesn't wait for the sessions to be read.
        if (result?.exitCode === 0) logFailure('looking for sessions of an old agent', tellOldSessions(adapterId))
      }
      // Thrown after the loop so that every agent had its turn; only the first error reaches the
      // toast.
      if (failures.length > 0) throw failures[0]
    },
    onError: (cause) => toast.error({ title: t('agentUpdate.failed'), cause }),
  })
  const running = useMutationState({
    filters: { mutationKey: runnerKey, status: 'pending' },
    // The variables are the ids given to `run`. They stay complete until the run ends, also for
    // agents already done.
    select: ({ state }) => (state as MutationState<unknown, Error, readonly string[]>).variables ?? [],
  })
  return { run, running: running.flat() }
}
