/*
 * Keeps a running summary of a wizard in a ref and sends one telemetry event about it when the
 * wizard has gone. An effect folds every new step into the summary, so the final report needs no
 * render. The outcome comes from the promised save if the caller handed one over, and otherwise
 * from the last step and whether anything was touched.
 */
import { useEffect, useRef } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { trackQuietly } from '#ui/foundation/helpers/track-quietly.ts'
import { useWhenGone } from '#ui/foundation/helpers/use-when-gone.ts'
import type { HostAuthMode, WizardStep } from '../settings/wizard/wizard-state.ts'

type StepName = WizardStep['step']

export interface WizardRun {
  visited: ReadonlySet<StepName>
  lastStep: StepName
  authMode: HostAuthMode | null
  keyInstalled: boolean
  /** The person changed something. */
  touched: boolean
}

/** Of a wizard that was left without saving; null when there is nothing to tell. */
export const outcomeOfLeaving = ({ touched, lastStep }: Pick<WizardRun, 'touched' | 'lastStep'>) =>
  touched ? (lastStep === 'error' ? 'failed' : 'abandoned') : null

export const describeRun = ({ visited, lastStep, authMode, keyInstalled }: WizardRun) => ({
  kind: 'ssh',
  lastStep,
  authMethod: authMode,
  keyInstalled,
  testOutcome: visited.has('testing') ? (visited.has('done') ? 'success' : 'failed') : 'not-run',
})

/**
 * Shared by all wizards as the start value, which works because the effect replaces the run and
 * its set instead of changing them.
 */
const firstRun: WizardRun = {
  visited: new Set(),
  lastStep: 'identity',
  authMode: null,
  keyInstalled: false,
  touched: false,
}

/** Reports once how a wizard went, when it has gone. Answers where to put the promise of a save. */
export function useWizardSettlementTelemetry(current: WizardStep, touched: boolean) {
  const { app } = useBackendClient()
  const run = useRef(firstRun)
  const settlement = useRef<Promise<boolean>>(undefined)
  useEffect(() => {
    // Builds on the previous run, so that what a later step doesn't carry survives: once 'testing'
    // was seen with attempt 2, keyInstalled stays true even if the person goes back to 'identity'.
    run.current = {
      visited: new Set([...run.current.visited, current.step]),
      lastStep: current.step,
      authMode: current.auth?.mode ?? run.current.authMode,
      keyInstalled: run.current.keyInstalled || (current.step === 'testing' && current.attempt === 2),
      touched,
    }
  }, [current, touched])
  useWhenGone(() => {
    const report = (outcome: string) =>
      trackQuietly(app, 'remoteEnvironmentWizardSettled', { ...describeRun(run.current), outcome })
    const outcome = outcomeOfLeaving(run.current)
    // A promised save takes precedence over the other outcomes, even on an untouched wizard. A
    // rejection counts like a result of false.
    if (settlement.current) {
      void settlement.current.then(
        (isSaved) => report(isSaved ? 'saved' : 'not-saved'),
        () => report('not-saved'),
      )
    } else if (outcome) report(outcome)
  })
  return (saved: Promise<boolean>) => void (settlement.current = saved)
}
