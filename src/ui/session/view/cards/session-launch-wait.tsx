/*
 * Lists what holds up the launch of a session's agent and lets the person stop that session while
 * the launch waits.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { LaunchWaitCard } from '#ui/agents/launch-wait/launch-wait-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStopSession } from '../actions/lifecycle.ts'

export function SessionLaunchWait({ session: { id, adapterName: name, launchObstacles } }: { session: SessionRecord }) {
  const t = useTranslation()
  const { isPending, mutate } = useStopSession()
  // Only a missing value hides the card: an empty array is truthy and would still draw it.
  if (!launchObstacles) return null
  return (
    <LaunchWaitCard
      title={t('agent.launchWait.title', { name })}
      obstacles={launchObstacles}
      stopping={isPending}
      onStop={() => mutate({ sessionId: id })}
    />
  )
}
