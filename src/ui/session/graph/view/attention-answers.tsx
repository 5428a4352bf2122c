/*
 * Draws the buttons that answer the permission request of a graph node. The node's task, session
 * and request ids lead to an answer sheet, whose answers become buttons, and a click passes the
 * sheet and the chosen answer to `answer`.
 */
import type { Answer } from '#ui/session/answers/answer-sheet.ts'
import { AnswerSubject } from '#ui/session/answers/answer-hover-card.tsx'
import { usePaletteAnswers } from '#ui/session/answers/use-palette-answers.ts'
import { AnswerButton } from '#ui/components/primitives/button/answer-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraphNode } from '../model/graph.ts'
import styles from './graph.module.css'

interface AttentionAnswersProps {
  node: AgentGraphNode
  /** Show the whole request, and also the answers that allow later requests. */
  inFull?: boolean
}

/** The buttons that answer a permission request in the graph. Questions are answered in their session. */
export function AttentionAnswers({ node, inFull = false }: AttentionAnswersProps) {
  const t = useTranslation()
  const { answersFor, answer } = usePaletteAnswers()
  const { label, requestId, sessionId, taskId } = node
  const sheet = requestId === undefined ? undefined : answersFor({ taskId, sessionId, requestId })
  // Draws nothing for a node without a request or a request without a sheet. The return has to
  // stay below the hooks, because React needs them to run in the same order each time.
  if (!sheet) return null
  const { allow, broader, deny } = sheet
  // `allow` and `deny` are recognised by identity, so pass the sheet's own objects and not copies.
  // A copy would get the 'secondary' look of the broader answers.
  const button = (given: Answer) => (
    <AnswerButton
      key={given.id}
      place={requestId}
      size={inFull ? 'sm' : 'xs'}
      variant={given === allow ? (inFull ? 'primary' : 'secondary') : given === deny ? 'ghost' : 'secondary'}
      aria-label={t('goToFile.answer.named', { action: given.label, subject: label })}
      onClick={() => void answer(sheet, given)}
    >
      {given.label}
    </AnswerButton>
  )
  return (
    <>
      {inFull && <AnswerSubject sheet={sheet} />}
      <div className={styles.answers}>
        {[allow, ...(inFull ? broader : []), deny].map((given) => given && button(given))}
      </div>
    </>
  )
}
