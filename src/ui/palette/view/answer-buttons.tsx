import type { MouseEvent } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { Answer, AnswerSheet } from '../answers/answer-sheet.ts'
import styles from './palette.module.css'

interface AnswerButtonsProps {
  sheet: AnswerSheet
  /** What the answers are about, for people who only hear them. */
  subject: string
  onAnswer: (answer: Answer) => void
}

/** On the row itself. They take neither the focus nor a second click. */
export function AnswerButtons({ sheet: { allow, broader, deny }, subject, onAnswer }: AnswerButtonsProps) {
  const t = useTranslation()
  const button = (answer: Answer) => ({
    size: 'xs' as const,
    tabIndex: -1,
    'aria-label': t('goToFile.answer.named', { action: answer.label, subject }),
    onPointerDown: (event: { preventDefault: () => void }) => event.preventDefault(),
    onClick: (event: MouseEvent) => {
      event.stopPropagation()
      if (event.detail <= 1) onAnswer(answer)
    },
  })
  return (
    <span className={styles.answers}>
      {[allow, ...broader].map(
        (answer) =>
          answer && (
            <Button key={answer.id} variant={answer === allow ? 'secondary' : 'ghost'} {...button(answer)}>
              {answer.label}
            </Button>
          ),
      )}
      {deny && (
        <Button variant="ghost" {...button(deny)}>
          {deny.label}
        </Button>
      )}
    </span>
  )
}

export const answerCombos = { allow: 'Mod+Enter', deny: 'Mod+Shift+Enter' } as const

/** Which keys answer what is highlighted. */
export function AnswerKeyHints({ sheet }: { sheet: AnswerSheet }) {
  return (
    <>
      {sheet.allow && <KeyHint combo={answerCombos.allow} text={sheet.allow.label} />}
      {sheet.deny && <KeyHint combo={answerCombos.deny} text={sheet.deny.label} />}
    </>
  )
}

export function KeyHint({ combo, text }: { combo: string; text: string }) {
  const t = useTranslation()
  return (
    <span className={styles.hint}>
      <Keycaps size="xs" parts={comboKeycaps(combo, { isMac: isMacPlatform(), t })} />
      {text}
    </span>
  )
}
