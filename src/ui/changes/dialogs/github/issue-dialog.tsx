/*
 * Asks for the account, and for a reason when closing, then changes the state of an issue or
 * deletes it. The submitted form goes through the shared write hook to send, which picks the
 * provider call, and answerInTime turns a late or failed call into an ordinary answer. A failed
 * answer is shown in the form, which stays open for another try.
 */
import { useState } from 'react'
import type { IssueWriteAnswer } from '#common/providers/write-requests.ts'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { DialogClose, DialogFooter, DialogWarning } from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../dialogs.module.css'
import { AccountField } from './account-field.tsx'
import type { IssueDialogRequest } from '#ui/providers/dialogs/dialog-requests.ts'
import { GitHubDialog, WriteFailure } from './github-dialog.tsx'
import { useGitHubWrite } from './use-github-write.ts'
import { issueFailureKey } from './write-feedback.ts'

/** After it, nobody can tell whether GitHub got the change. */
export const GITHUB_ISSUE_WRITE_WAIT_MS = 30_000

/**
 * By the action of the request. The title is both the heading and the text of the submit button,
 * so the two stay the same.
 */
const actionTexts = {
  close: { title: 'githubIssues.close', done: 'githubIssues.closed' },
  reopen: { title: 'githubIssues.reopen', done: 'githubIssues.reopened' },
  delete: { title: 'githubIssues.delete', done: 'githubIssues.deleted' },
} as const

const closeReasons = [
  { reason: 'completed', title: 'githubIssues.completed', hint: 'githubIssues.completedHint' },
  { reason: 'not_planned', title: 'githubIssues.notPlanned', hint: 'githubIssues.notPlannedHint' },
] as const

/** Closes, reopens or deletes an issue. */
export function GitHubIssueDialog({ request, onClose }: { request: IssueDialogRequest; onClose: () => void }) {
  const t = useTranslation()
  const { provider } = useBackendClient()
  const { action, issue, opener } = request
  // Begins with the account of the request. While it is empty the submit button is marked
  // disabled.
  const [connectionId, setConnectionId] = useState(request.connectionId)
  // Kept for every action but sent only when closing.
  const [reason, setReason] = useState<'completed' | 'not_planned'>('completed')
  const texts = actionTexts[action]

  // Deleting has a call of its own, with an explicit confirmation. Closing and reopening share one
  // that sets the state: close sends "closed" with the reason, reopen sends "open" without one.
  const send = (): Promise<IssueWriteAnswer> => {
    const target = { ...issue, providerId: 'github' as const, connectionId }
    if (action === 'delete') return provider.deleteIssue({ ...target, confirmed: true })
    return provider.writeIssue({
      ...target,
      action: 'set-state',
      ...(action === 'close' ? { state: 'closed', reason } : { state: 'open' }),
    })
  }
  const { write, answer, isPending } = useGitHubWrite({
    // The time limit starts anew with each try.
    send: () => answerInTime(send()),
    describeSuccess: () => t(texts.done),
    onClose,
  })

  return (
    <GitHubDialog title={t(texts.title)} opener={opener} busy={isPending} onClose={onClose} onSubmit={() => write()}>
      <p className={styles.issue}>
        {issue.owner}/{issue.repo}#{issue.number}
      </p>
      <AccountField connectionId={connectionId} onChange={setConnectionId} disabled={isPending} />
      {action === 'close' && (
        <RadioGroup aria-label={t('githubIssues.closeReason')}>
          {closeReasons.map((each) => (
            <RadioOption
              key={each.reason}
              name="close-reason"
              title={t(each.title)}
              description={t(each.hint)}
              checked={reason === each.reason}
              onChange={() => setReason(each.reason)}
            />
          ))}
        </RadioGroup>
      )}
      {action === 'delete' && <DialogWarning>{t('githubIssues.deleteWarning')}</DialogWarning>}
      <WriteFailure text={answer && !answer.ok && !isPending ? t(issueFailureKey(answer)) : undefined} />
      <DialogFooter>
        <DialogClose asChild>
          <Button aria-disabled={isPending}>{t('common.cancel')}</Button>
        </DialogClose>
        <Button
          type="submit"
          variant={action === 'delete' ? 'destructive' : 'primary'}
          loading={isPending}
          aria-disabled={connectionId === ''}
        >
          {t(texts.title)}
        </Button>
      </DialogFooter>
    </GitHubDialog>
  )
}

/**
 * Turns a rejection or a missing answer into a failed answer, so the form has one kind of failure
 * to show. The write itself isn't cancelled when time runs out and may still take effect.
 */
async function answerInTime(write: Promise<IssueWriteAnswer>): Promise<IssueWriteAnswer> {
  const { promise: overdue, resolve } = Promise.withResolvers<IssueWriteAnswer>()
  // Says that the change may have been applied, which a plain refusal must not say.
  const unconfirmed = { ok: false, reason: 'unknown', applied: 'maybe' } as const
  const timer = setTimeout(() => resolve(unconfirmed), GITHUB_ISSUE_WRITE_WAIT_MS)
  try {
    // Whichever settles first counts. An answer that comes after the limit is ignored.
    return await Promise.race([write, overdue])
  } catch (err) {
    // A definite refusal means that nothing was changed, so "applied" is left out. After any other
    // error, such as a lost connection, the outcome is open.
    return isDefiniteRefusal(err) ? { ok: false, reason: 'unknown' } : unconfirmed
  } finally {
    // Also runs when the write settles first, so that no timer stays behind for the rest of the
    // wait.
    clearTimeout(timer)
  }
}
