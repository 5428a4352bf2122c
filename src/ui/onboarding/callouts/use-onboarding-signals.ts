import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { useTasks } from '#ui/tasks/data/tasks.ts'
import { useGuidedOnboarding } from '../guide/guided-onboarding.ts'
import type { OnboardingSignals } from './catalogue.ts'

const recentMs = 10 * 60_000

/** Its agent has been asked something, and has not said a word yet. */
export const isInFirstTurn = ({ state, lastReceivedAt }: Pick<SessionRecord, 'state' | 'lastReceivedAt'>): boolean =>
  state === 'running' && lastReceivedAt === undefined

const someInFirstTurn = (sessions: readonly SessionRecord[]) => sessions.some(isInFirstTurn)

export function useOnboardingSignals(): OnboardingSignals & { ready: boolean } {
  const { provider } = useBackendClient()
  const tasks = useTasks()
  const { data: firstTurnRunning } = useAgentSessions(someInFirstTurn)
  const providers = useQuery({ queryKey: queryKeys.providers(), queryFn: () => provider.listProviders() })
  const endedAt = useGuidedOnboarding()?.record?.start?.at ?? 0
  const now = useNextDeadlineNow([endedAt + recentMs])
  return {
    ready: tasks.isSuccess && providers.isSuccess && firstTurnRunning !== undefined,
    hasIntegrations: providers.data?.some(({ connected }) => connected) === true,
    taskCount: tasks.data?.length ?? 0,
    firstTurnRunning: firstTurnRunning === true,
    guidedEndedRecently: now < endedAt + recentMs,
  }
}
