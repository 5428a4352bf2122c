import { MessageCircleQuestion } from 'lucide-react'
import { useEffect } from 'react'
import type { RequestAnswer } from '#contract/requests/signatures.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { addToDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { RowProps } from '#ui/session/transcript/rows/entry-row.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { useAnswerRequest } from '../permissions/answers.ts'
import { requestAttribute } from '../request-attribute.ts'
import { moveWordsToComposer, ownWords, storedDrafts } from './question-draft.ts'
import { QuestionEntryBody, questionResolutionOf } from './question-entry-body.tsx'
import styles from './question-row.module.css'

/** The row of an agent's questions, whether they wait for an answer or have one. */
export function QuestionRow({ entry }: RowProps<'elicitation_request'>) {
  const { sessionId, requestId, message, questions, resolved, outcome, answers } = entry
  const { mutateAsync, isPending, isSuccess } = useAnswerRequest(sessionId, requestId)
  const { onDiscuss } = useTranscriptScope()
  const answer = (decision: Extract<RequestAnswer, { kind: 'question' }>['decision']) =>
    // `mutateAsync` settles also when the row is gone: a person may leave the session right after the answer.
    void mutateAsync({ kind: 'question', decision }).then(
      (result) => result !== 'already-decided' && storedDrafts.clear(requestId),
      () => 'told by a toast',
    )
  const decline = () => answer({ kind: 'decline' })
  // Another window or device has answered first, or has stopped the agent.
  const isDecidedElsewhere = resolved && outcome !== 'abandoned' && !isPending
  useEffect(() => {
    // Unless this window was open, and has heard of it.
    if (isDecidedElsewhere) moveWordsToComposer(sessionId, requestId, answers)
  }, [isDecidedElsewhere, sessionId, requestId, answers])
  /** Declines the question before it is discussed, because the agent reads no prompt while it waits for the answer. */
  function discuss(write: NonNullable<typeof onDiscuss>): void {
    write(questions.map(({ question }) => question).join('\n'), ownWords(storedDrafts.read(requestId)))
    decline()
  }
  const isRepeated = questions.some(({ question }) => question === message)
  return (
    <section {...{ [requestAttribute]: requestId }} className={mergeClassNames(styles.card, !resolved && styles.open)}>
      {message && !isRepeated && (
        <p className={styles.message}>
          <MessageCircleQuestion aria-hidden className={iconClass(undefined, styles.icon)} />
          {message}
        </p>
      )}
      <QuestionEntryBody
        questions={questions}
        draftKey={requestId}
        resolution={questionResolutionOf(entry)}
        // An answered question stays, and takes no second answer, until the transcript says that it was answered.
        isPending={isPending || isSuccess}
        showRule={Boolean(message) && !isRepeated}
        onDraftAnswer={(text) => {
          addToDraft(sessionId, text)
          return true
        }}
        onChat={onDiscuss && (() => discuss(onDiscuss))}
        onDecline={decline}
        onSubmit={(given) => answer({ kind: 'answer', answers: given })}
      />
    </section>
  )
}
