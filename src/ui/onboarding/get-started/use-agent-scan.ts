import { useEffect, useEffectEvent } from 'react'
import { useLookForAgents } from '#ui/agents/install/use-agent-install.ts'
import { useEnabledAgents } from '#ui/agents/startable-agents.ts'

/** Looks which agents are here, and again whenever the person comes back from installing one. */
export function useAgentScan() {
  const { data: agents, isPending } = useEnabledAgents()
  const first = useLookForAgents()
  const again = useLookForAgents()
  const found = agents?.filter(({ installed }) => installed) ?? []
  const scanSettled = first.isSuccess || first.isError

  const look = useEffectEvent(first.mutate)
  useEffect(() => look(), [])
  const lookAgain = useEffectEvent(() => document.visibilityState === 'visible' && again.mutate())
  const isMissing = scanSettled && found.length === 0
  useEffect(() => {
    if (!isMissing) return
    const onVisible = () => void lookAgain()
    document.addEventListener('visibilitychange', onVisible)
    return () => document.removeEventListener('visibilitychange', onVisible)
  }, [isMissing])

  return {
    agents,
    found,
    /** The first look isn't over. What is known already is shown meanwhile. */
    scanning: found.length === 0 && (isPending || !scanSettled),
    isLooking: first.isPending || again.isPending,
    rescan: () => again.mutate(),
    /** Somebody has looked again, for nothing. */
    rescannedEmpty: again.isSuccess && found.length === 0,
  }
}
