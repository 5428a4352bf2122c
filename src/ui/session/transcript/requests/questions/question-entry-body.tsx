/*
 * Chooses how a request's questions are displayed. `questionResolutionOf` reduces the transcript
 * entry to a resolution, and the component checks that first, then whether there are any
 * questions, and falls back to the full form. The form's remaining props pass through untouched.
 */
import type { QuestionAnswers } from '#contract/requests/signatures.ts'
import type { ElicitationQuestion, ElicitationRequestEntry } from '#ui/session/transcript/stream/entries.ts'
import { AnsweredQuestions, EmptyQuestionForm, RestoredQuestion } from './answered-questions.tsx'
import { QuestionForm, type QuestionFormProps } from './question-form.tsx'

/** `restored`: the agent that asked is gone. `record`: the question was answered or dropped. */
export type QuestionResolution = { mode: 'restored' | 'record'; answers?: Record<string, unknown> } | null

export function questionResolutionOf({ resolved, outcome, answers }: ElicitationRequestEntry): QuestionResolution {
  // Null stands for a request that still waits, and is what lets the component reach a form that
  // can be submitted.
  if (!resolved) return null
  return { mode: outcome === 'abandoned' ? 'restored' : 'record', ...(answers && { answers }) }
}

interface QuestionEntryBodyProps extends Pick<
  QuestionFormProps,
  'isPending' | 'error' | 'onChat' | 'onDecline' | 'expiresAt' | 'showRule'
> {
  questions: readonly ElicitationQuestion[]
  draftKey: string
  resolution: QuestionResolution
  onDraftAnswer?: ((text: string) => boolean | Promise<boolean>) | undefined
  onSubmit: (answers: QuestionAnswers) => void
}

/** Shows an agent's questions as a form, as a record, or as questions for the next prompt. */
export function QuestionEntryBody({
  questions,
  draftKey,
  resolution,
  onDraftAnswer,
  onSubmit,
  ...form
}: QuestionEntryBodyProps) {
  // Without a way to write into the composer, restored questions fall through to the plain record
  // below.
  if (resolution?.mode === 'restored' && onDraftAnswer) {
    return <RestoredQuestion questions={questions} draftKey={draftKey} onDraftAnswer={onDraftAnswer} />
  }
  if (resolution) return <AnsweredQuestions questions={questions} answers={resolution.answers} />
  // `QuestionForm` renders nothing for an empty list, so a bare confirmation needs its own
  // buttons.
  if (questions.length === 0) {
    return <EmptyQuestionForm onSubmit={onSubmit} isPending={form.isPending ?? false} onDecline={form.onDecline} />
  }
  return <QuestionForm questions={questions} draftKey={draftKey} onSubmit={onSubmit} {...form} />
}
