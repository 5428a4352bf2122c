import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAgentDefaults } from '#ui/work/agents/adapter-queries.ts'

interface LaunchGround {
  /** Empty while no agent is chosen. */
  adapterId: string
  accountId: string | null
  repoId: string | null
}

/** The effort that an agent applies by itself, by model id; nothing while it isn't known. */
export function useAppliedEffort({ adapterId, accountId, repoId }: LaunchGround) {
  const { agent } = useBackendClient()
  const { data } = useAgentDefaults(adapterId || undefined, accountId, repoId)
  return {
    effortByModel: data?.effortByModel,
    /** The mode in which the agent starts by itself. */
    modeId: data?.defaultModeId ?? undefined,
    /** Asks the agent again if its settings have changed since. An event brings the answer. */
    refresh: () => {
      // Without an answer, the field says no more than that it follows the agent.
      if (adapterId) agent.refreshDefaultEffort(adapterId, accountId, repoId).catch(() => {})
    },
  }
}
