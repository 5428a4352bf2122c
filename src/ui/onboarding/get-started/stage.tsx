import { useEffect, useRef, type ReactNode } from 'react'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFoundOnce } from '#ui/shell/hooks/use-found-once.ts'
import { useHintedMood, useNarration } from '../narration/mascot-hints.tsx'
import type { OnboardingLine } from '../narration/onboarding-lines.ts'
import { useNarrationRotation } from '../narration/use-narration-rotation.ts'
import { NarrationCaption } from './narration-caption.tsx'
import { StageScroll } from './stage-scroll.tsx'
import styles from './get-started.module.css'

interface StageProps {
  /** The step's name. */
  title: string
  line: OnboardingLine
  children: ReactNode
  /** Stays in sight, however long the rest is. */
  below?: ReactNode
  next: {
    label: string
    onSelect: () => void
    isBusy?: boolean
    /** Something else on the step is what most people need. */
    isSecondary?: boolean
  }
  /** Goes on without doing what `next` would do. */
  onSkip?: (() => void) | undefined
  onBack: (() => void) | undefined
  /** How often the person has finished something beside the way on, which then has the focus again. */
  finished?: number
}

/** One step of the guide: the narrator, what there is to choose, and the way on, which has the focus. */
export function Stage({ title, line, children, below, next, onSkip, onBack, finished = 0 }: StageProps) {
  const t = useTranslation()
  const forward = useRef<HTMLButtonElement>(null)
  useEffect(() => forward.current?.focus({ preventScroll: true }), [finished])
  return (
    <section aria-label={title} className={styles.stage}>
      <VisuallyHidden asChild>
        <h1>{title}</h1>
      </VisuallyHidden>
      <Narrator line={line} />
      <StageScroll>{children}</StageScroll>
      {below}
      <footer className={styles.footer}>
        {onBack && (
          <Button variant="ghost" onClick={onBack}>
            {t('onboarding.guided.back')}
          </Button>
        )}
        <span className={styles.space} />
        {onSkip && (
          <Button variant="ghost" onClick={onSkip}>
            {t('onboarding.guided.skip')}
          </Button>
        )}
        <Button
          ref={forward}
          variant={next.isSecondary ? 'secondary' : 'primary'}
          loading={next.isBusy ?? false}
          onClick={next.onSelect}
        >
          {next.label}
        </Button>
      </footer>
    </section>
  )
}

function Narrator({ line }: { line: OnboardingLine }) {
  const { isShown, speaks } = useNarration()
  const narration = useNarrationRotation(line)
  const { mood, thought } = useHintedMood(useFoundOnce(line.mood, true))
  const { lines, index } = narration.rotation ?? { lines: [], index: 0 }
  return (
    <div
      className={styles.narrator}
      onPointerEnter={() => narration.hold(true)}
      onPointerLeave={() => narration.hold(false)}
    >
      {isShown && <Mascot mood={mood} size={112} followPointer />}
      {speaks && <NarrationCaption line={narration.lead ?? narration.line} detail={thought ?? lines[index] ?? null} />}
    </div>
  )
}
