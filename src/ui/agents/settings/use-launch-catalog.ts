import { useMutation } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import {
  agentPickKey,
  useCapabilitiesForSelections,
  type AccountCapabilities,
  type AgentPick,
} from '#ui/work/agents/adapter-capabilities.ts'

/** What an agent offers to an account before it runs. Read again whenever another agent or account is picked. */
export function useLaunchCatalog(pick: AgentPick): { catalog: AccountCapabilities | undefined; isProbing: boolean } {
  const { agent } = useBackendClient()
  const { adapterId, accountId } = pick
  const { isPending, mutate: probe } = useMutation({
    // An agent that can't tell is no failure of the picker: it then has nothing to choose.
    mutationFn: (asked: AgentPick) =>
      agent.refreshAdapterCapabilities(asked.adapterId, { force: false, mount: true, accountId: asked.accountId }),
  })
  useEffect(() => {
    if (adapterId) probe({ adapterId, accountId })
  }, [probe, adapterId, accountId])
  return {
    catalog: useCapabilitiesForSelections(adapterId ? [pick] : []).get(agentPickKey(pick)),
    isProbing: isPending,
  }
}
