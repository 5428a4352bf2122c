/*
 * Connects the update notice in the top bar to its data: it reads the statuses and the runs of
 * this window, reduces them to one state and passes that to the view with the actions. The outer
 * component checks the setting first, so that nothing is asked of the back end where the notice is
 * turned off.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { AgentUpdatesChipView } from './agent-updates-chip.tsx'
import { agentUpdateState } from './agent-update-state.ts'
import { agentUpdatesQuery, useAgentUpdateRunner } from './use-agent-updates.ts'

function AgentUpdatesChip() {
  const { loaded, value } = useAppSetting('agentUpdates.titleBar')
  // Waits for the setting to load, so a notice that is turned off doesn't flash up first; a value
  // that was never set counts as on.
  return loaded && value !== false ? <OfferedAgentUpdates /> : null
}

function OfferedAgentUpdates() {
  const client = useBackendClient()
  const router = useRouter()
  const pages = usePages()
  const { data: statuses = [] } = useQuery(agentUpdatesQuery(client))
  const { run, running } = useAgentUpdateRunner()
  const state = agentUpdateState(statuses, running)
  // Names are needed only once there is something to show. Until they arrive, an agent's id stands
  // in for its name.
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: state.kind !== 'none' })
  return (
    <AgentUpdatesChipView
      state={state}
      nameOf={(adapterId) => agents?.find(({ id }) => id === adapterId)?.name ?? adapterId}
      onUpdate={run}
      onCancel={() => {
        const upgrading = statuses.filter((status) => status.upgrading).map(({ adapterId }) => adapterId)
        // `running` holds the whole list of a run, so agents still waiting are cancelled as well.
        // The set keeps an agent in both lists from being cancelled twice: `two` upgrading and
        // `one`, `two`, `three` running give three calls.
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

export default { side: 'end', order: 30, shedAt: 4, Component: AgentUpdatesChip } satisfies TopBarSlot
