/*
 * Collects the conditions for the onboarding callouts into one object of plain values, from the
 * task list, the provider list, the launch phases and the guide's record. A query without data
 * reads as none, so `ready` is what tells a true zero from one that isn't known yet.
 */
import { useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { useGuidedOnboarding } from '../guide/guided-onboarding.ts'
import type { OnboardingSignals } from './catalogue.ts'
import { useOnboardingLaunchPhases } from './launch-phase.ts'

const recentMs = 10 * 60_000

export function useOnboardingSignals(): OnboardingSignals & { ready: boolean } {
  const { provider } = useBackendClient()
  const tasks = useTasks()
  const { isKnown, opening, firstTurnRunning } = useOnboardingLaunchPhases()
  const providers = useQuery({ queryKey: queryKeys.providers(), queryFn: () => provider.listProviders() })
  // Without a start on record this is 0, so the ten minutes end at 600000 ms after the epoch and
  // `guidedEndedRecently` is false.
  const endedAt = useGuidedOnboarding()?.record?.start?.at ?? 0
  const now = useNextDeadlineNow([endedAt + recentMs])
  return {
    ready: tasks.isSuccess && providers.isSuccess && isKnown,
    hasIntegrations: providers.data?.some(({ connected }) => connected) === true,
    taskCount: tasks.data?.length ?? 0,
    launchOpening: opening,
    firstTurnRunning,
    guidedEndedRecently: now < endedAt + recentMs,
  }
}
