import { useNavigate, useSearch } from '@tanstack/react-router'
import { useEffect, useEffectEvent } from 'react'
import { SkyBackdrop } from '#ui/shell/sky/sky-backdrop.tsx'
import type { GuidedOnboarding } from '../guide/guided-onboarding.ts'
import { OnboardingNarrationProvider } from '../narration/mascot-hints.tsx'
import { OnboardingStrip } from '../strip/onboarding-strip.tsx'
import { AgentsStep } from './agents-step.tsx'
import { ImportStep } from './import-step.tsx'
import { KeptChoices } from './kept-choices.tsx'
import { MachinesStep } from './machines-step.tsx'
import { ReposStep } from './repos-step.tsx'
import { offeredSteps, type GetStartedStep } from './steps.ts'
import { ThemeStep } from './theme-step.tsx'
import { useImportOffer } from './use-import-offer.ts'
import styles from './get-started.module.css'

/** What a step gets to lead on with. */
export interface StepProps {
  onNext: () => void
  /** Missing on the first step. */
  onBack: (() => void) | undefined
}

const bodies = { machines: MachinesStep, agents: AgentsStep, repos: ReposStep, import: ImportStep, theme: ThemeStep }

interface GetStartedPageProps {
  guide: GuidedOnboarding
  /** There is more than one computer to work on. */
  hasMachines: boolean
  onLeaving: () => void
}

/** Leads a newcomer from an empty profile to their first task. */
export function GetStartedPage({ guide, hasMachines, onLeaving }: GetStartedPageProps) {
  const navigate = useNavigate()
  const { step: asked }: { step?: GetStartedStep } = useSearch({ strict: false })
  const offer = useImportOffer()
  const wanted = asked ?? guide.record?.step
  // Whoever comes back to the import finds it, as long as it isn't known that there is nothing.
  const steps = offeredSteps({ machines: hasMachines, import: offer ?? wanted === 'import' })
  const step = steps.find((each) => each === wanted) ?? (wanted === 'import' ? 'theme' : steps[0]!)

  const keep = useEffectEvent(() => {
    // Which computer it is, every window knows by itself.
    if (step !== 'machines' && guide.record?.step !== step) guide.save({ step })
  })
  useEffect(() => keep(), [step])

  const show = (next: GetStartedStep, replace = false) =>
    void navigate({ to: '/get-started', search: { step: next }, replace })
  // Without its name in the address, the browser's way back would lead to the step that was stored last.
  const nameStep = useEffectEvent(() => asked ?? show(step, true))
  useEffect(() => void nameStep(), [])
  function finish(outcome: 'completed' | 'skipped') {
    onLeaving()
    guide.end(outcome)
    void navigate({ to: '/dashboard', search: { seg: 'tasks' }, replace: true })
  }
  const at = steps.indexOf(step)
  const [previous, next] = [steps[at - 1], steps[at + 1]]
  const Body = bodies[step]
  return (
    <OnboardingNarrationProvider orv>
      <div className={styles.page}>
        <SkyBackdrop className={styles.sky} />
        <OnboardingStrip step={step} steps={steps} onSkip={() => finish('skipped')} />
        <KeptChoices>
          <Body
            key={step}
            onBack={previous && (() => show(previous))}
            onNext={() => (next ? show(next) : finish('completed'))}
          />
        </KeptChoices>
      </div>
    </OnboardingNarrationProvider>
  )
}
