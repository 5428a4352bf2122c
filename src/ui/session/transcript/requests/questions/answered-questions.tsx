/*
 * Renders questions outside the normal step-by-step form. Answered ones appear as a plain list of
 * questions and answers. Questions whose agent is gone start as the same list without answers,
 * plus a button that swaps it for a form; submitting that form turns the answers into text for the
 * composer, and only then drops the stored draft. A request without questions gets just a submit
 * button and, where declining is possible, a cancel button.
 */
import { Info, MessageCircle } from 'lucide-react'
import { useRef, useState } from 'react'
import type { QuestionAnswers } from '#contract/requests/signatures.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ElicitationQuestion } from '#ui/session/transcript/stream/entries.ts'
import styles from './answered-questions.module.css'
import { answersAsText, storedDrafts } from './question-draft.ts'
import { QuestionForm } from './question-form.tsx'

interface QuestionListProps {
  questions: readonly ElicitationQuestion[]
  /** Missing while there is no answer. */
  answers?: Record<string, unknown> | undefined
}

/** Shows an agent's questions with the person's answers. */
export const AnsweredQuestions = ({ answers = {}, ...props }: QuestionListProps) => (
  <QuestionList {...props} answers={answers} />
)

/**
 * Without `answers` only the questions are shown. With an object, even an empty one, each question
 * that has no printable answer gets the fallback text.
 */
function QuestionList({ questions, answers }: QuestionListProps) {
  const t = useTranslation()
  return (
    <dl className={styles.questions}>
      {questions.map(({ question }) => (
        <div key={question}>
          <dt>
            <Info aria-hidden className={iconClass(undefined, styles.icon)} />
            {question}
          </dt>
          {answers && <dd>{printAnswer(answers[question]) || t('agent.questionAbandoned')}</dd>}
        </div>
      ))}
    </dl>
  )
}

/**
 * Wrapping and flattening treats a single value and a list alike. Only undefined, null and '' are
 * dropped, so 0 and false still print: ['a', '', 0] becomes "a, 0". Nothing left gives '', which
 * triggers the caller's fallback.
 */
const printAnswer = (answer: unknown) =>
  [answer]
    .flat()
    .filter((each) => each !== undefined && each !== null && each !== '')
    .map(String)
    .join(', ')

interface RestoredQuestionProps {
  questions: readonly ElicitationQuestion[]
  draftKey: string
  /** Writes the answer into the composer; answers false when that wasn't possible. */
  onDraftAnswer: (text: string) => boolean | Promise<boolean>
}

/** Shows questions whose agent is gone. They can still be answered with the next prompt. */
export function RestoredQuestion({ questions, draftKey, onDraftAnswer }: RestoredQuestionProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  // Only closes the form; the stored draft stays, so opening it again brings the answers back.
  const decline = () => {
    setOpen(false)
    // The button isn't mounted while the form is open, so its ref is filled only after the closed
    // state has rendered. Focusing it right away would do nothing.
    requestAnimationFrame(() => button.current?.focus())
  }
  const submit = async (answers: QuestionAnswers) => {
    const text = answersAsText(answers)
    // Without any answer, or when the composer didn't take the text, the form stays open and the
    // draft is kept. Clearing the draft before this point could lose what the person wrote.
    if (!text || !(await onDraftAnswer(text))) return
    storedDrafts.clear(draftKey)
    setOpen(false)
  }
  return (
    <div className={styles.restored}>
      {!isOpen && <QuestionList questions={questions} />}
      {isOpen ? (
        <QuestionForm
          onChat={undefined}
          questions={questions}
          draftKey={draftKey}
          autoFocus
          submitLabel={t('agent.questionAddToComposer')}
          onSubmit={(answers) => void submit(answers)}
          onDecline={decline}
        />
      ) : (
        <Button ref={button} variant="ghost" size="sm" className={styles.answer} onClick={() => setOpen(true)}>
          <MessageCircle aria-hidden />
          {t('agent.questionAnswerInChat')}
        </Button>
      )}
    </div>
  )
}

interface EmptyQuestionFormProps {
  onSubmit: (answers: QuestionAnswers) => void
  isPending?: boolean
  onDecline?: (() => void) | undefined
}

/** Shown when the agent asks only for a confirmation. */
export function EmptyQuestionForm({ onSubmit, isPending = false, onDecline }: EmptyQuestionFormProps) {
  const t = useTranslation()
  return (
    <div data-chat-search-skip className={styles.empty}>
      {onDecline && (
        <Button variant="ghost" size="sm" disabled={isPending} onClick={onDecline}>
          {t('common.cancel')}
        </Button>
      )}
      <Button variant="primary" size="sm" disabled={isPending} onClick={() => onSubmit({})}>
        {t('common.submit')}
      </Button>
    </div>
  )
}
