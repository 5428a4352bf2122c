import { useMutation, useQuery, type MutationState, useMutationState } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { AgentUpdatesChipView } from './agent-updates-chip.tsx'
import { agentUpdateState } from './agent-update-state.ts'

function AgentUpdatesChip() {
  const { loaded, value } = useAppSetting('agentUpdates.titleBar')
  return loaded && value !== false ? <OfferedAgentUpdates /> : null
}

function OfferedAgentUpdates() {
  const client = useBackendClient()
  const router = useRouter()
  const pages = usePages()
  const { data: statuses = [] } = useQuery({
    queryKey: queryKeys.adapterUpdates(),
    queryFn: () => client.agent.listAdapterUpdates(),
    staleTime: Infinity,
  })
  const { run, running } = useAgentUpdateRunner()
  const state = agentUpdateState(statuses, running)
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: state.kind !== 'none' })
  return (
    <AgentUpdatesChipView
      state={state}
      nameOf={(adapterId) => agents?.find(({ id }) => id === adapterId)?.name ?? adapterId}
      onUpdate={run}
      onCancel={() => {
        const upgrading = statuses.filter((status) => status.upgrading).map(({ adapterId }) => adapterId)
        for (const adapterId of new Set([...upgrading, ...running])) {
          logFailure('cancelling the update of an agent', client.agent.cancelAdapterMutation(adapterId))
        }
      }}
      onDismiss={() => logFailure('dismissing the updates of agents', client.agent.dismissAdapterUpdateNotice())}
      onOpenSettings={
        pages.has('settings-agents') ? () => void toPlace(router, 'settings', { to: '/settings/agents' }) : undefined
      }
    />
  )
}

const runnerKey = ['update-agents']

/** Updates one agent after another. The list of updates says which of them failed, and a toast why one couldn't begin. */
function useAgentUpdateRunner(): { run: (adapterIds: readonly string[]) => void; running: readonly string[] } {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { mutate: run } = useMutation({
    mutationKey: runnerKey,
    async mutationFn(adapterIds: readonly string[]) {
      const failures: unknown[] = []
      for (const adapterId of adapterIds) {
        const result = await agent.upgradeAdapter(adapterId).catch((err: unknown) => void failures.push(err))
        if (result?.stopped === 'cancelled') break
      }
      if (failures.length > 0) throw failures[0]
    },
    onError: ({ message }) => toast.error({ title: t('agentUpdate.failed'), message }),
  })
  const running = useMutationState({
    filters: { mutationKey: runnerKey, status: 'pending' },
    select: ({ state }) => (state as MutationState<unknown, Error, readonly string[]>).variables ?? [],
  })
  return { run, running: running.flat() }
}

export default { side: 'end', order: 30, shedAt: 4, Component: AgentUpdatesChip } satisfies TopBarSlot
