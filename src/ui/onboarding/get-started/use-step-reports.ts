/*
 * Reports movement through the guide by comparing the current step with the last one, held in a
 * ref. The first step sends `guideShown`; a later change sends `guideAdvanced` with its direction
 * and the time spent.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useGuidedOnboardingTrack } from '#ui/shell/onboarding/guided-onboarding-track.ts'
import type { GuidedOnboarding } from '../guide/guided-onboarding.ts'
import { GetStartedStepOrder, type GetStartedStep } from './steps.ts'

const guideId = 'get-started'

/** Counts how people come through the guide, and answers the way to count more. */
export function useStepReports(step: GetStartedStep, { record }: GuidedOnboarding) {
  const track = useGuidedOnboardingTrack({ decided: true, mode: 'guided' })
  const last = useRef<{ step: GetStartedStep; shownAt: number } | null>(null)
  const report = useEffectEvent(() => {
    const now = Date.now()
    const before = last.current
    // An effect that runs again for the same step, as in Strict Mode, sends nothing and leaves
    // `shownAt` alone.
    if (before?.step === step) return
    last.current = { step, shownAt: now }
    if (!before) {
      track('guideShown', {
        guideId,
        surface: 'page',
        trigger: 'view-entered',
        step,
        entry: record?.existingUser ? 'existingUser' : 'firstRun',
        machine: getHostBridge()?.bindingKind === 'remote' ? 'remote' : 'local',
      })
      return
    }
    // From `agents` (1) to `import` (3) is `next`, to `machines` (0) is `back`.
    const isLater = GetStartedStepOrder.indexOf(step) > GetStartedStepOrder.indexOf(before.step)
    track('guideAdvanced', {
      guideId,
      surface: 'page',
      fromStep: before.step,
      toStep: step,
      direction: isLater ? 'next' : 'back',
      msOnStep: now - before.shownAt,
    })
  })
  useEffect(() => report(), [step])
  return track
}
