import { useEffect, useEffectEvent, useRef } from 'react'
import type { SetupChecklist, SetupItemId } from './setup-checklist.ts'

/** Undefined where nobody collects usage events. */
type Track = ((action: string, fields?: Record<string, unknown>) => void) | undefined

/** How far the person has come, for all their windows. */
export interface OnboardingState {
  setupCompletedAt: number | null
  completedSteps: ReadonlySet<string>
  completeSteps: (steps: readonly SetupItemId[]) => void
  completeSetup: () => void
  /** What is due after a sign-in. */
  signIn: { isReported: boolean; runNextStep: () => void }
}

/** Tells once of each step of the setup, and of its end. */
export function useSetupCompletionEvents(
  { items, optional, progress, ready }: SetupChecklist & { ready: boolean },
  onboarding: Omit<OnboardingState, 'signIn'>,
  track: Track,
): void {
  const reported = useRef(new Set<string>())
  const report = useEffectEvent(() => {
    const isNew = ({ id, completed }: (typeof items)[number]) =>
      completed && !reported.current.has(id) && !onboarding.completedSteps.has(id)
    const steps = [...items, ...optional].filter(isNew).map(({ id }) => id)
    for (const item of steps) {
      reported.current.add(item)
      track?.('setupItemCompleted', { item })
    }
    if (steps.length > 0) onboarding.completeSteps(steps)
    const isComplete = progress.done === progress.total && onboarding.setupCompletedAt === null
    if (!isComplete || reported.current.has('setup')) return
    reported.current.add('setup')
    track?.('setupCompleted', { itemCount: progress.total })
    onboarding.completeSetup()
  })
  useEffect(() => {
    if (ready) report()
  }, [ready, items, optional])
}

/** Without the maker's accounts nobody signs in, and nothing is ever told. @uncalled */
export function useSignInCompletedEvent(
  isSignedIn: boolean,
  active: boolean,
  { signIn }: Pick<OnboardingState, 'signIn'>,
  track: Track,
): void {
  useRunOnceAfterSignIn(isSignedIn && active, () => {
    if (!signIn.isReported) track?.('signInCompleted')
    signIn.runNextStep()
  })
}

export function useRunOnceAfterSignIn(isSignedIn: boolean, followUp: () => void): void {
  const hasRun = useRef(false)
  const run = useEffectEvent(followUp)
  useEffect(() => {
    if (!isSignedIn || hasRun.current) return
    hasRun.current = true
    run()
  }, [isSignedIn])
}
