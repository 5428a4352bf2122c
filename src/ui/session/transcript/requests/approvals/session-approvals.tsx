import { ShieldAlert, ShieldQuestion } from 'lucide-react'
import { useRef, useState, type ReactNode, type Ref } from 'react'
import type { PermissionChoice } from '#common/agents/permission-choices.ts'
import type { PendingApproval } from '#common/approvals/approval.ts'
import { severityOf } from '#common/approvals/rules.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { isUsingTouch } from '#ui/components/menus/keyboard-mode.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ApprovalActionRow, pressByNumber } from '../permissions/approval-action-row.tsx'
import { askedByLine } from './announcements.ts'
import { ApprovalRunningStatus } from './approval-running-status.tsx'
import { ApprovalsPager } from './approvals-pager.tsx'
import styles from './approvals.module.css'
import { approvalFactsText } from './facts-text.ts'
import { FocusTrackingSection } from './focus-tracking-section.tsx'
import { approvalKindName } from './kind-names.ts'
import {
  approvalChoices,
  approvalGrantScopes,
  useSessionApprovals,
  type DecideApproval,
} from './use-session-approvals.ts'

interface SessionApprovalsProps {
  sessionId: string
  /** Moves the focus on when the last request is answered, where there is no transcript to take it. */
  focusNext: (() => void) | undefined
}

/**
 * Shows what a session's agent asks to do outside of its own work, one request at a time. Draws nothing when there is
 * none.
 */
export function SessionApprovals({ sessionId, focusNext }: SessionApprovalsProps) {
  const t = useTranslation()
  const { requests, running, failures, decide, dismiss } = useSessionApprovals(sessionId)
  const [shownId, setShownId] = useState<string>()
  const answers = useRef<HTMLDivElement>(null)
  usePendingPaneRequest<'approval'>(`approval:${sessionId}`, [requests], ({ approvalId }) => {
    if (!requests.some(({ id }) => id === approvalId)) return false
    setShownId(approvalId)
    return true
  })
  const index = Math.max(
    0,
    requests.findIndex(({ id }) => id === shownId),
  )
  const request = requests[index]
  if (!request && running.length === 0 && failures.length === 0) return null

  const show = (next: number) => setShownId(requests[next]?.id)
  const answer: DecideApproval = (...decision) => {
    // The pressed button goes with its request. Keys for the next one must not end up in a terminal.
    if (focusNext && !isUsingTouch()) {
      if (requests.length > 1) answers.current?.focus()
      else focusNext()
    }
    return decide(...decision)
  }
  return (
    <FocusTrackingSection
      label={t('approvals.label')}
      // A request that has the focus stays in sight, whatever else is decided meanwhile.
      onFocusWithin={(isWithin) => isWithin && setShownId(request?.id)}
      className={styles.approvals}
    >
      {running.map((approval) => (
        <ApprovalRunningStatus key={approval.id} approval={approval} />
      ))}
      {failures.map(({ approval, reason }) => (
        <div key={approval.id} role="alert" className={styles.failure}>
          <p>
            {approvalFactsText(t, approval.facts).summary}
            <span className={styles.quiet}>{reason ?? t('approvals.failed')}</span>
          </p>
          <Button variant="ghost" size="xs" onClick={() => dismiss(approval.id)}>
            {t('common.dismiss')}
          </Button>
        </div>
      ))}
      {request && (
        <ApprovalCard ref={answers} approval={request} decide={answer}>
          {requests.length > 1 && (
            <ApprovalsPager
              pager={{
                index,
                count: requests.length,
                onPrevious: () => show(index - 1),
                onNext: () => show(index + 1),
              }}
            />
          )}
        </ApprovalCard>
      )}
    </FocusTrackingSection>
  )
}

interface ApprovalCardProps {
  /** The element with the answers. */
  ref: Ref<HTMLDivElement>
  approval: PendingApproval
  decide: DecideApproval
  children?: ReactNode
}

function ApprovalCard({ ref, approval, decide, children }: ApprovalCardProps) {
  const t = useTranslation()
  const { summary, details } = approvalFactsText(t, approval.facts)
  const isDestructive = severityOf(approval.facts) === 'destructive'
  const Icon = isDestructive ? ShieldAlert : ShieldQuestion
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of the buttons in it
    <div
      data-slot="confirmation"
      onKeyDown={pressByNumber}
      className={mergeClassNames(styles.card, isDestructive && styles.destructive)}
    >
      <header className={styles.head}>
        <Icon aria-hidden className={iconClass(undefined, styles.icon)} />
        <h3>{summary}</h3>
        {children}
      </header>
      {details.length > 0 && (
        <ul className={styles.details}>
          {details.map((detail) => (
            <li key={detail}>{detail}</li>
          ))}
        </ul>
      )}
      <p className={styles.quiet}>{askedByLine(t, approval)}</p>
      {/* Not the whole card takes the focus: after a click on its words, the next digit would answer. */}
      <div ref={ref} tabIndex={-1}>
        <ApprovalActionRow key={approval.id} actions={approvalActions(t, approval, decide)} />
      </div>
    </div>
  )
}

function approvalActions(t: Translator, approval: PendingApproval, decide: DecideApproval): PermissionChoice[] {
  /** Sends a decision. Nothing is done about a failure here, because it was shown and the request is back. */
  const answer = (...decision: Parameters<DecideApproval> extends [unknown, ...infer Rest] ? Rest : never) => {
    decide(approval, ...decision).catch(() => {})
  }
  const once = { persistence: 'once' } as const
  return [
    {
      id: 'approve',
      ...once,
      label: t('approvals.action.approve'),
      decision: 'allow',
      onClick: () => answer('approve'),
    },
    ...approvalGrantScopes(approval).map((grant): PermissionChoice => ({
      id: `approve:${grant}`,
      label: t(grant === 'session' ? 'approvals.action.approveSession' : 'approvals.action.approveAlways'),
      // The card tells of one task or session, but this permission holds for all of them.
      rulePreview: approvalKindName(t, approval.kind),
      decision: 'allow',
      persistence: 'always',
      onClick: () => answer('approve', grant),
    })),
    ...approvalChoices(approval.facts).map((choice): PermissionChoice => ({
      id: choice,
      label: t('approvals.action.allowCommand'),
      decision: 'allow',
      persistence: 'always',
      onClick: () => answer('approve', undefined, choice),
    })),
    { id: 'deny', ...once, label: t('approvals.action.deny'), decision: 'reject', onClick: () => answer('deny') },
  ]
}
