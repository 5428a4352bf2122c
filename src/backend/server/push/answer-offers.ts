import type { ApprovalKind, PendingApproval } from '#common/approvals/approval.ts'
import { severityOf } from '#common/approvals/rules.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import { isShownWhole } from '#common/text/notice-text.ts'
import type { AnswerOffer } from './notice-schedule.ts'

/**
 * The buttons for a permission request, with a text that says what they allow. They never allow something more than
 * once.
 */
export function permissionOffer(
  sessionId: string,
  request: ExposedAttention,
): { text: string; offer: AnswerOffer } | undefined {
  if (request.kind !== 'permission' || request.answerInTerminal) return undefined
  const { requestId, title, detail, options, toolKind } = request
  // Its change fits into no notice.
  if (toolKind === 'edit') return undefined
  const text = [title, detail].filter(Boolean).join(': ')
  const optionOf = (kind: string) => options.find((option) => option.kind === kind)?.optionId
  const [allowOptionId, denyOptionId] = [optionOf('allow_once'), optionOf('reject_once')]
  const actions: AnswerOffer['actions'] = []
  if (allowOptionId !== undefined) actions.push('approve')
  if (denyOptionId !== undefined) actions.push('deny')
  if (actions.length === 0 || !isShownWhole(text)) return undefined
  return { text, offer: { ref: { kind: 'permission', sessionId, requestId, allowOptionId, denyOptionId }, actions } }
}

/** Kinds of approvals whose summary leaves out the script or the words to approve. */
const needsTheCard: ReadonlySet<ApprovalKind> = new Set([
  'browser-evaluate',
  'session-send-prompt',
  'session-send-inbox',
])

/**
 * The buttons for an approval. Something that can lose work is approved only on its card, which says what it does; it
 * can be denied from anywhere.
 */
export function approvalOffer({ id, kind, facts, summary }: PendingApproval): AnswerOffer {
  const mayApprove = severityOf(facts) === 'normal' && !needsTheCard.has(kind) && isShownWhole(summary)
  return { ref: { kind: 'approval', approvalId: id, mayApprove }, actions: mayApprove ? ['approve', 'deny'] : ['deny'] }
}
