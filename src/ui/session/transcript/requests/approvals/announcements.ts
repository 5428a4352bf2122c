/*
 * Puts approvals into translated lines: who asked, that requests arrived, that an action is
 * running and how it ended. Apart from the line on who asked and the count for several arrivals,
 * the text is built around the summary from `approvalFactsText`; the details are left out.
 */
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { SettledApproval } from './decision-state.ts'
import { approvalFactsText } from './facts-text.ts'

export function askedByLine(t: Translator, approval: PendingApproval): string {
  const { requesterSessionName: session, requesterTaskName: task } = approval
  return task ? t('approvals.card.askedByOnTask', { session, task }) : t('approvals.card.askedBy', { session })
}

export function approvalsArrivedAnnouncement(t: Translator, approvals: readonly PendingApproval[]): string {
  const [first, ...others] = approvals
  // Two requests give just the count 2, without a summary. An empty list comes here as well, with
  // count 0.
  if (!first || others.length > 0) return t('approvals.announce.arrivedMany', { count: approvals.length })
  return t('approvals.announce.arrived', { summary: approvalFactsText(t, first.facts).summary })
}

export const approvalRunningAnnouncement = (t: Translator, { facts }: PendingApproval): string =>
  t('approvals.announce.running', { summary: approvalFactsText(t, facts).summary })

export function approvalOutcomeAnnouncement(t: Translator, settled: SettledApproval & { byRule?: true }): string {
  const summary = { summary: approvalFactsText(t, settled.approval.facts).summary }
  const isHere = settled.where === 'here'
  switch (settled.outcome) {
    case 'approved':
      if (settled.byRule) return t('approvals.announce.byRule', summary)
      // An approval that a grant covered reads as done even when `where` is 'elsewhere'.
      return isHere || settled.grant
        ? t('approvals.announce.done', summary)
        : t('approvals.announce.approvedElsewhere', summary)
    case 'denied':
      return t(isHere ? 'approvals.announce.deniedHere' : 'approvals.announce.deniedElsewhere', summary)
    case 'unknown':
      return t('approvals.announce.decidedElsewhere', summary)
    default:
      // Other outcomes, such as 'changed', name their message themselves, so a new outcome needs a
      // message called the same.
      return t(`approvals.announce.${settled.outcome}`, summary)
  }
}
