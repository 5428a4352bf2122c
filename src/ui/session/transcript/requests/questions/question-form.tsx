/*
 * Walks a person through a list of questions, one step at a time, and sends all answers together
 * from the last step. The draft lives in state for rendering and is written to storage on every
 * change, so it can be read again when the form is next mounted. Buttons, Enter and number keys
 * all end in the same few handlers: `change` for answers, `goTo` for steps and `submit` for going
 * on or sending. Which questions still block sending is worked out anew from the draft on each
 * render.
 */
import { Check, MessageCircle } from 'lucide-react'
import { use, useEffect, useEffectEvent, useId, useRef, useState, type FormEvent } from 'react'
import type { QuestionAnswers } from '#contract/requests/signatures.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ScrollControlsContext } from '#ui/session/transcript/rows/scroll-controls.ts'
import type { ElicitationQuestion } from '#ui/session/transcript/stream/entries.ts'
import { optionIndexOf, type NumberKeyEvent } from '../option-keys.tsx'
import {
  answersOf,
  draftOf,
  isAnswered,
  isMisfit,
  pickOption,
  storedDrafts,
  type QuestionDraft,
} from './question-draft.ts'
import { QuestionField } from './question-field.tsx'
import styles from './question-form.module.css'
import { useExpiryCountdown } from './use-expiry-countdown.ts'

export interface QuestionFormProps {
  questions: readonly ElicitationQuestion[]
  /** The key under which the page stores the unsent answers. */
  draftKey: string
  /**
   * Called only once no question is missing or breaks a limit. The answers are keyed by the
   * question's text and leave out optional questions without one.
   */
  onSubmit: (answers: QuestionAnswers) => void
  /** An answer is being sent. */
  isPending?: boolean
  error?: string | undefined
  /** Takes the questions into the composer, to discuss them instead. */
  onChat: (() => void) | undefined
  onDecline?: (() => void) | undefined
  /** When the questions expire, as an ISO 8601 time. */
  expiresAt?: string | undefined
  showRule?: boolean
  /** Take the focus, because the person has just opened the form. */
  autoFocus?: boolean
  /**
   * Replaces the label on the last step only; the earlier steps say that the form continues.
   */
  submitLabel?: string
}

/** Asks an agent's questions one at a time. The number keys pick options, and Enter continues. */
export function QuestionForm({
  questions,
  draftKey,
  onSubmit,
  isPending = false,
  error,
  onChat,
  onDecline,
  expiresAt,
  showRule = false,
  autoFocus = false,
  submitLabel,
}: QuestionFormProps) {
  const t = useTranslation()
  // Storage is read once, on mounting; from then on the state leads and storage follows.
  const [draft, setDraft] = useState(() => storedDrafts.read(draftKey))
  const [step, setStep] = useState(0)
  const secondsLeft = useExpiryCountdown(expiresAt)
  const hintId = useId()
  const controls = use(ScrollControlsContext)
  const form = useRef<HTMLFormElement>(null)
  // The focus moves along to the next question, but the first question doesn't take it by itself.
  const takesFocus = useRef(autoFocus)
  // Runs after the new step has rendered, when the fields of that question exist. The flag is
  // reset each time, so a focus has to be asked for again by `goTo`.
  useEffect(() => {
    if (takesFocus.current) form.current?.querySelector<HTMLElement>('fieldset :is(input, textarea)')?.focus()
    takesFocus.current = false
  }, [step])

  // After an earlier answer, the transcript has the focus, so digits that are pressed there choose an option here.
  const pickFromTranscript = useEffectEvent((event: KeyboardEvent) => {
    // Keys pressed on elements inside the transcript bubble up to this listener as well. Accepting
    // only those aimed at the transcript itself keeps a digit typed into a field from being taken
    // for a choice here.
    if (event.target === event.currentTarget && !event.defaultPrevented) pickByNumber(event)
  })
  // The listener stays attached across renders, yet the effect event sees the current draft and
  // step. A plain closure would go on using those from the render that attached it.
  useEffect(() => {
    const transcript = controls?.getScrollNode()
    const pick = (event: KeyboardEvent) => pickFromTranscript(event)
    transcript?.addEventListener('keydown', pick)
    return () => transcript?.removeEventListener('keydown', pick)
  }, [controls])

  const question = questions[step]
  // This return has to come after all hooks, because React needs them in the same order on each
  // render.
  if (!question) return null
  const isLast = step === questions.length - 1
  // An optional question may stay empty but must not hold an unfit answer; the others need a
  // fitting one. With a first question answered, an optional second left blank and a required
  // third left blank, only the third is missing.
  const missing = questions.filter((each) => (each.optional ? isMisfit(each, draft) : !isAnswered(each, draft)))
  // Earlier steps look at their own question alone, so a gap elsewhere doesn't stop the person
  // from going on. The last step looks at all of them, since it sends everything.
  const isBlocked = isLast ? missing.length > 0 : missing.includes(question)

  // State and storage are updated together; every edit has to go through here, or it would be lost
  // when the row unmounts.
  const change = (next: QuestionDraft) => {
    setDraft(next)
    storedDrafts.write(draftKey, next)
  }
  // The flag is set before the step changes, because the effect for the new step reads it.
  const goTo = (next: number) => {
    takesFocus.current = true
    setStep(next)
  }
  const submit = (event: FormEvent) => {
    // Stops the browser from sending the form itself and reloading the page.
    event.preventDefault()
    // Enter can still raise a submit while an answer is under way, and that must not send a second
    // one.
    if (isPending) return
    if (!isLast) return isBlocked ? undefined : goTo(step + 1)
    if (missing.length === 0) {
      // The answered form goes away, so the transcript takes the focus.
      if (form.current?.contains(document.activeElement)) controls?.getScrollNode()?.focus({ preventScroll: true })
      return onSubmit(answersOf(questions, draft))
    }
    // `missing` keeps the order of the questions, so this leads to the first gap: with the second
    // and third of four missing, the last step jumps back to index 1.
    goTo(questions.indexOf(missing[0]!))
  }
  function pickByNumber(event: NumberKeyEvent): void {
    const index = isPending ? undefined : optionIndexOf(event)
    // The fields are found by their order on the page, which matches the options, with the choice
    // for an own text after them.
    const field = index === undefined ? null : form.current?.querySelectorAll<HTMLElement>('[data-option]')[index]
    if (!field || !question) return
    // Reached only when the key belongs to a field, so other keys keep their usual effect.
    event.preventDefault()
    field.focus()
    const option = question.options[index!]
    // Focusing a field doesn't select it, so the option is picked here. With three options, index
    // 3 finds the own-text choice but no option: it gets the focus and the draft stays as it is.
    if (option) change({ ...draft, [question.question]: pickOption(question, draftOf(draft, question), option.value) })
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of the fields in it
    <form
      ref={form}
      aria-label={t('agent.questionFormLabel')}
      onSubmit={submit}
      onKeyDown={pickByNumber}
      className={mergeClassNames(styles.form, showRule && styles.ruled)}
    >
      {questions.length > 1 && <Steps questions={questions} draft={draft} current={step} onChoose={goTo} />}
      <QuestionField
        key={question.question}
        question={question}
        answer={draftOf(draft, question)}
        isDisabled={isPending}
        onChange={(answer) => change({ ...draft, [question.question]: answer })}
      />
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <footer data-chat-search-skip className={styles.footer}>
        {onChat && (
          <Button variant="ghost" size="sm" disabled={isPending} onClick={onChat}>
            <MessageCircle aria-hidden />
            {t('agent.questionChat')}
          </Button>
        )}
        <span id={hintId} className={styles.hint}>
          {secondsLeft !== undefined && <span>{t('agent.questionTimeRemaining', { count: secondsLeft })}</span>}
          {isLast && questions.length > 1 && missing.length > 0 && (
            <span>{t('agent.questionUnansweredHint', { count: missing.length })}</span>
          )}
        </span>
        {onDecline && (
          <Button variant="ghost" size="sm" disabled={isPending} onClick={onDecline}>
            {t('common.cancel')}
          </Button>
        )}
        <Button
          type="submit"
          variant="primary"
          size="sm"
          loading={isPending}
          aria-disabled={isBlocked && (!isLast || questions.length === 1)}
          aria-describedby={hintId}
        >
          {isLast ? (submitLabel ?? t('common.submit')) : t('common.next')}
        </Button>
      </footer>
    </form>
  )
}

interface StepsProps {
  questions: readonly ElicitationQuestion[]
  draft: QuestionDraft
  current: number
  onChoose: (step: number) => void
}

/**
 * Any step can be chosen at any time, also past unanswered questions, because sending checks them
 * all again. The check mark needs a fitting answer, so an optional question left blank keeps its
 * number.
 */
function Steps({ questions, draft, current, onChoose }: StepsProps) {
  const t = useTranslation()
  // Steps count from 0 in the code and from 1 for people: index 1 of 3 is announced as step 2 of
  // 3.
  const position = (index: number) => t('agent.questionStepAnnounce', { current: index + 1, total: questions.length })
  return (
    <nav aria-label={t('agent.questionStepsLabel')} data-chat-search-skip className={styles.steps}>
      {questions.map((question, index) => (
        <button
          key={question.question}
          type="button"
          aria-label={position(index)}
          aria-current={index === current ? 'step' : undefined}
          className={styles.step}
          onClick={() => onChoose(index)}
        >
          {isAnswered(question, draft) ? <Check aria-hidden className={iconClass('sm')} /> : index + 1}
        </button>
      ))}
      <VisuallyHidden aria-live="polite">{position(current)}</VisuallyHidden>
    </nav>
  )
}
