import { use, useLayoutEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react'
import type { PermissionChoice } from '#common/agents/permission-choices.ts'
import { AnswerButton } from '#ui/components/primitives/button/answer-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ScrollControlsContext } from '#ui/session/transcript/rows/scroll-controls.ts'
import { OptionKeyBadge, optionIndexOf } from '../option-keys.tsx'
import styles from './approval-action-row.module.css'

interface ApprovalActionRowProps {
  actions: readonly PermissionChoice[]
  /** An answer is being sent. */
  isPending?: boolean
  /** Put the buttons below each other, for narrow places. */
  compact?: boolean
  className?: string
}

/** The buttons that answer a request. Those that refuse stand apart, so that nobody hits one by mistake. */
export function ApprovalActionRow({ actions, isPending = false, compact = false, className }: ApprovalActionRowProps) {
  const t = useTranslation()
  const [chosenId, setChosenId] = useState<string>()
  const ref = useRef<HTMLDivElement>(null)
  useFocusHandOff(ref)
  if (actions.length === 0) return null

  const primary = actions.find(({ decision, persistence }) => decision === 'allow' && persistence === 'once')
  const firstDenial = actions.findIndex(({ decision }) => decision === 'reject')
  return (
    <div
      ref={ref}
      role="group"
      aria-label={t('permission.answersLabel')}
      data-answers
      data-chat-search-skip
      className={mergeClassNames(styles.actions, compact && styles.compact, className)}
    >
      {actions.map((action, index) => {
        const isChosen = isPending && action.id === chosenId
        return (
          <AnswerButton
            key={action.id}
            size={compact ? 'sm' : 'md'}
            variant={action === primary ? 'primary' : 'outline'}
            loading={isChosen}
            aria-disabled={isPending}
            data-chosen={isChosen || undefined}
            className={mergeClassNames(styles.action, index > 0 && index === firstDenial && styles.denials)}
            onClick={() => {
              setChosenId(action.id)
              action.onClick()
            }}
          >
            <OptionKeyBadge index={index} />
            <span className={styles.label}>{action.label}</span>
            {action.rulePreview && <code className={styles.rule}>{action.rulePreview}</code>}
          </AnswerButton>
        )
      })}
    </div>
  )
}

/** Handles the keys 1 to 9, which press the buttons. Use it on an element around the buttons and the request's text. */
export function pressByNumber(event: KeyboardEvent<HTMLElement>): void {
  const index = optionIndexOf(event)
  const buttons = event.currentTarget.querySelectorAll<HTMLElement>('[data-answers] > button')
  if (index === undefined || !buttons[index]) return
  event.preventDefault()
  buttons[index].click()
}

/** Moves the focus to the transcript when the buttons disappear after the answer. */
function useFocusHandOff(ref: RefObject<HTMLElement | null>): void {
  const controls = use(ScrollControlsContext)
  useLayoutEffect(() => {
    const element = ref.current
    return () => {
      if (element?.contains(document.activeElement)) controls?.getScrollNode()?.focus({ preventScroll: true })
    }
  }, [ref, controls])
}
