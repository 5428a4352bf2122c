/*
 * Shows a status line with a spinner for an approved action, once the component has been mounted
 * for the length of the delay. Until the timer fires it renders nothing.
 */
import { useEffect, useState } from 'react'
import type { PendingApproval } from '#common/approvals/approval.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './approvals.module.css'
import { approvalFactsText } from './facts-text.ts'

/** How many milliseconds an approved action may run before that is shown. */
const runningLineDelay = 1_000

export function ApprovalRunningStatus({ approval }: { approval: Pick<PendingApproval, 'facts'> }) {
  const t = useTranslation()
  const [isShown, setShown] = useState(false)
  // The delay counts from mounting; another `approval` on the same instance doesn't start it
  // again.
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), runningLineDelay)
    // An action that ends after 400 ms unmounts this first, and its line doesn't appear.
    return () => clearTimeout(timer)
  }, [])
  if (!isShown) return null
  return (
    <p role="status" className={styles.running}>
      <Spinner size="sm" />
      <span className={styles.summary}>{approvalFactsText(t, approval.facts).summary}</span>
      <span className={styles.quiet}>{t('approvals.running')}</span>
    </p>
  )
}
