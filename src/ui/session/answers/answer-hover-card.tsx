/*
 * Draws the hover card that shows an agent's request in full beside its short answers.
 * AnswerHoverCard wraps the trigger and names the task and session, while AnswerSubject picks the
 * body by the kind of the target. A permission carries only ids, so its detail is fetched through
 * the query cache; an approval already holds its facts and needs no request.
 */
import { useQuery } from '@tanstack/react-query'
import { lazy, Suspense, type ReactElement } from 'react'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { approvalFactsText } from '../transcript/requests/approvals/facts-text.ts'
import { permissionQuestion } from '../transcript/requests/permissions/answers.ts'
import { countEmptyLines } from '../transcript/requests/empty-lines.ts'
import type { AnswerSheet } from './answer-sheet.ts'
import styles from './answers.module.css'

/**
 * Narrows the union of targets to the member with this kind, so each detail component gets exactly
 * the fields of its own kind.
 */
type TargetOf<Kind> = Extract<AnswerSheet['target'], { kind: Kind }>

interface AnswerHoverCardProps {
  sheet: AnswerSheet
  /** The name of the task that the request comes from. */
  task: string
  session: string
  /** The element that opens the card; it has to take a ref. */
  children: ReactElement
}

/**
 * React's lazy expects a module with a default export, so the named one is wrapped. The diff view
 * is fetched only once a request with diffs is drawn.
 */
const AskedChanges = lazy(async () => ({ default: (await import('./asked-changes.tsx')).AskedChanges }))

/** Shows the whole request while the pointer rests on its answers. */
export function AnswerHoverCard({ sheet, task, session, children }: AnswerHoverCardProps) {
  const t = useTranslation()
  return (
    <HoverCard>
      <HoverCardTrigger>{children}</HoverCardTrigger>
      <HoverCardContent align="end" aria-label={sheet.what} className={styles.card}>
        <AnswerSubject sheet={sheet} />
        <small>{t('goToFile.answer.where', { task, session })}</small>
      </HoverCardContent>
    </HoverCard>
  )
}

/** The whole text of a request. */
export const AnswerSubject = ({ sheet: { target, what } }: Pick<AnswerHoverCardProps, 'sheet'>) =>
  target.kind === 'permission' ? <PermissionDetail target={target} what={what} /> : <ApprovalDetail target={target} />

/**
 * Every text has a fallback that ends at the one-line summary. The heading is the question for the
 * tool kind, else the title, else what; the body is the diffs, else the command, else the
 * description, else what. A request without diffs but with a command and a description therefore
 * shows the command.
 */
function PermissionDetail({ target, what }: { target: TargetOf<'permission'>; what: string }) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { sessionId, requestId } = target
  // With retry off, a failed fetch ends the loading state at once and leaves detail undefined, so
  // the card falls back to what instead of waiting through further attempts.
  const { data: detail, isLoading } = useQuery({
    queryKey: queryKeys.pendingRequestDetail(sessionId, requestId),
    queryFn: () => agent.getPendingRequestDetail(sessionId, requestId),
    retry: false,
  })
  if (isLoading) return <p>{t('answerSheet.title.loading')}</p>
  return (
    <>
      <strong>{detail?.toolKind ? t(permissionQuestion(detail.toolKind)) : (detail?.title ?? what)}</strong>
      {detail?.diffs ? (
        <Suspense fallback={<p>{t('answerSheet.title.loading')}</p>}>
          <AskedChanges sessionId={sessionId} diffs={detail.diffs} />
        </Suspense>
      ) : (
        <pre className={styles.request}>{countEmptyLines(t, detail?.command ?? detail?.description ?? what)}</pre>
      )}
      {(detail?.commandTruncated || detail?.diffsTruncated) && (
        <p className={styles.cut}>{t('answerSheet.title.cut')}</p>
      )}
    </>
  )
}

function ApprovalDetail({ target: { approval } }: { target: TargetOf<'approval'> }) {
  const t = useTranslation()
  // The details may be an empty list, in which case no list element is drawn.
  const { summary, details } = approvalFactsText(t, approval.facts)
  return (
    <>
      <strong>{t('answerSheet.title.approval')}</strong>
      <p className={styles.summary}>{summary}</p>
      {details.length > 0 && (
        <ul>
          {details.map((detail) => (
            <li key={detail}>{detail}</li>
          ))}
        </ul>
      )}
    </>
  )
}
