/*
 * Shows the steps of the guide as a numbered list with the current one marked, beside a language
 * offer and a button that ends the guide. The parent owns the position: `step` and `steps` come in
 * as props, and skipping only calls `onSkip`. The bar is measured through a ref, and the stage
 * that comes out is provided to the content, so that labels can give way to their numbers.
 */
import { useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { isDesktopPage } from '#ui/components/primitives/hotkeys/host-commands.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { WindowChromeBar } from '#ui/shell/frame/chrome/window-chrome-bar.tsx'
import { ShedStage, useMeasuredShedStage } from '#ui/shell/frame/top-bar/shed.tsx'
import type { GetStartedStep } from '../get-started/steps.ts'
import { LanguageOffer } from './language-offer.tsx'
import { RemoteNameChip } from './remote-name-chip.tsx'
import { StepNumberLabel } from './step-number-label.tsx'
import styles from './strip.module.css'

interface OnboardingStripProps {
  /** The one that is shown, among those that are offered. */
  step: GetStartedStep
  /**
   * The order counts: the number shown is the position in this list plus one, so leaving out a
   * step renumbers those behind it.
   */
  steps: readonly GetStartedStep[]
  /** Ends the guide. */
  onSkip: () => void
}

/** In place of the top bar while the guide runs: where the person is in it, and the way out. */
export function OnboardingStrip({ step: current, steps, onSkip }: OnboardingStripProps) {
  const t = useTranslation()
  // One ref serves both frames below. Whichever is drawn has to carry it, or there is no element
  // to measure.
  const bar = useRef<HTMLDivElement>(null)
  const stage = useMeasuredShedStage(bar)
  const className = mergeClassNames('onboarding-strip vt-app-title-bar', styles.strip)
  const content = (
    <ShedStage value={stage}>
      <RemoteNameChip />
      <ol aria-label={t('onboarding.guided.steps')} className={styles.steps}>
        {steps.map((step, at) => (
          <li key={step} aria-current={step === current ? 'step' : undefined}>
            <StepNumberLabel number={at + 1} label={t(`onboarding.guided.step.${step}`)} shedAt={4} />
          </li>
        ))}
      </ol>
      <div className={styles.end}>
        <LanguageOffer />
        <Button variant="ghost" size="sm" onClick={onSkip}>
          {t('onboarding.guided.skipAll')}
        </Button>
      </div>
    </ShedStage>
  )
  return isDesktopPage() ? (
    <WindowChromeBar ref={bar} className={className}>
      {content}
    </WindowChromeBar>
  ) : (
    <div ref={bar} className={className}>
      {content}
    </div>
  )
}
