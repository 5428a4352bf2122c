import { useQuery } from '@tanstack/react-query'
import { TriangleAlert } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './updates.module.css'

/** The agents that end with Orvane, and are started anew after it. Those of other programs don't. */
export const countSessionsRestarting = (sessions: readonly Pick<SessionRecord, 'external' | 'state'>[]): number =>
  sessions.filter(({ external, state }) => !external && state !== 'terminated' && state !== 'disconnected').length

/** How many agents a restart interrupts. On most machines none: there, agents run on without Orvane. */
export function useAgentsRestarting(enabled: boolean): number {
  const client = useBackendClient()
  const { data: orbiters } = useQuery({
    queryKey: queryKeys.orbiterAvailability(),
    queryFn: () => client.agent.getOrbiterAvailability(),
    enabled,
    staleTime: Infinity,
  })
  const isAsked = enabled && orbiters?.available === false
  const { data: count = 0 } = useQuery({
    ...agentSessionsQuery(client),
    enabled: isAsked,
    select: countSessionsRestarting,
  })
  return isAsked ? count : 0
}

export function AgentRestartWarning({ count }: { count: number }) {
  const t = useTranslation()
  if (count === 0) return null
  return (
    <p className={styles.warning}>
      <TriangleAlert aria-hidden className={iconClass('sm')} />
      {t('updater.agentRestartWarning', { count })}
    </p>
  )
}
