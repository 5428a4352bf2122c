/*
 * Renders one question as a group of radio buttons or checkboxes, a text area, or both. It holds
 * no answer itself: every change builds a new `DraftAnswer` from the one passed in and hands it to
 * `onChange`, and the parent has to pass it back for the inputs to show it. Enter in the text area
 * submits the surrounding form.
 */
import { useRef, type KeyboardEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ElicitationQuestion } from '#ui/session/transcript/stream/entries.ts'
import { OptionKeyBadge } from '../option-keys.tsx'
import { pickOption, takesOther, writeOther, type DraftAnswer } from './question-draft.ts'
import styles from './question-field.module.css'

interface QuestionFieldProps {
  question: ElicitationQuestion
  answer: DraftAnswer
  isDisabled: boolean
  onChange: (answer: DraftAnswer) => void
}

export function QuestionField({ question, answer, isDisabled, onChange }: QuestionFieldProps) {
  const t = useTranslation()
  const own = useRef<HTMLTextAreaElement>(null)
  // `minLength` falls back to 0 so that it can be compared below; the other limits stay undefined
  // when the agent sets none.
  const { options, multiSelect, optional, number, minimum, maximum, minLength = 0, maxLength, pattern } = question
  const type = multiSelect ? 'checkbox' : 'radio'
  // Items that don't apply are falsy and get filtered out before joining. The limits are compared
  // with undefined because 0 is a real limit and must still be shown.
  const hints = [
    multiSelect && t('agent.questionMultiSelectHint'),
    number && t(number === 'integer' ? 'agent.questionIntegerHint' : 'agent.questionNumberHint'),
    minimum !== undefined && t('agent.questionMinimumHint', { minimum }),
    maximum !== undefined && t('agent.questionMaximumHint', { maximum }),
    // An answer is never empty, so a minimum of one character needs no hint.
    minLength > 1 && t('agent.questionMinLengthHint', { count: minLength }),
    maxLength !== undefined && t('agent.questionMaxLengthHint', { count: maxLength }),
    pattern && t('agent.questionPatternHint', { pattern }),
    optional && t('agent.questionOptionalHint'),
  ]

  // Placed at one of two spots: alone when the question has no options, or beside the last choice
  // when it takes a text as well. Typing selects that choice too, since `writeOther` sets
  // `usesOther`.
  const ownWords = (
    <textarea
      ref={own}
      rows={1}
      disabled={isDisabled}
      value={answer.other}
      placeholder={t('agent.questionPlaceholder')}
      aria-label={options.length > 0 ? t('agent.questionOther') : question.question}
      className={styles.text}
      onChange={({ target }) => onChange(writeOther(question, answer, target.value))}
      onKeyDown={submitOnEnter}
    />
  )
  return (
    <fieldset disabled={isDisabled} className={styles.field}>
      <legend className={styles.question}>{question.question}</legend>
      {hints.some(Boolean) && <p className={styles.hint}>{hints.filter(Boolean).join(' · ')}</p>}
      {options.map(({ label, value, description }, index) => (
        <label key={value} className={styles.option}>
          <input
            data-option
            type={type}
            name={question.question}
            checked={answer.picked.includes(value)}
            onChange={() => onChange(pickOption(question, answer, value))}
          />
          <span className={styles.words}>
            <span className={styles.label}>{label}</span>
            {description && <span className={styles.description}>{description}</span>}
          </span>
          <OptionKeyBadge index={index} />
        </label>
      ))}
      {options.length === 0 && ownWords}
      {options.length > 0 && takesOther(question) && (
        <div className={styles.option}>
          <input
            data-option
            type={type}
            name={question.question}
            aria-label={t('agent.questionOther')}
            checked={answer.usesOther}
            onChange={() => {
              // A checkbox can be switched off again, while a radio button reports a change only
              // when it becomes chosen. In a single-choice question the picked option is cleared,
              // so that two answers never stand side by side; with several choices allowed, ['a']
              // stays picked next to the own text. The typed text is kept either way.
              const usesOther = !answer.usesOther
              onChange({ ...answer, usesOther, picked: multiSelect ? answer.picked : [] })
              // Choosing this option is of use only with a text, so the person can type at once.
              if (usesOther) own.current?.focus()
            }}
          />
          {ownWords}
          <OptionKeyBadge index={options.length} />
        </div>
      )}
    </fieldset>
  )
}

/** Submits with Enter, except when that key ends the composition of a character. */
function submitOnEnter(event: KeyboardEvent<HTMLTextAreaElement>): void {
  // Shift+Enter is left to the browser and starts a new line.
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
  // Otherwise the key would also add a line break to the answer.
  event.preventDefault()
  // Unlike `submit()`, this raises the submit event, so the form's own handler decides whether to
  // continue or to send.
  event.currentTarget.form?.requestSubmit()
}
