/*
 * Turns the two kinds of requests, permissions and approvals, into one shape, so that a caller can
 * offer answers without knowing where they go. Each answer carries its own payload in send, which
 * is what finally goes to the agent or to the approval flow. The plain allow and deny stand apart
 * from the broader answers, which also cover later requests. Nothing here sends anything; the
 * functions only build the sheets.
 */
import { permissionOptionChoice, type PermissionLabels } from '#common/agents/permission-choices.ts'
import type { ApprovalGrantScope, PendingApproval } from '#common/approvals/approval.ts'
import type { PermissionOption, ToolKind } from '#common/session/acp.ts'
import { approvalGrantScopes } from '../transcript/requests/approvals/use-session-approvals.ts'

/** A request of an agent, with the answers that can be given without opening its session. */
export interface AnswerSheet {
  /**
   * The kind decides which payloads fit: a permission target goes with permission answers, and an
   * approval target with approval answers.
   */
  target: { kind: 'permission'; sessionId: string; requestId: string } | { kind: 'approval'; approval: PendingApproval }
  /** The request in one line. */
  what: string
  /**
   * Left out, as deny is, when a permission request offers no option of that kind; approval sheets
   * have both.
   */
  allow?: Answer
  /** Answers that also allow later requests. */
  broader: Answer[]
  deny?: Answer
}

export const requestIdOf = ({ target }: AnswerSheet): string =>
  target.kind === 'permission' ? target.requestId : target.approval.id

export const askerOf = ({ target }: AnswerSheet): string =>
  target.kind === 'permission' ? target.sessionId : target.approval.requesterSessionId

export interface Answer {
  id: string
  label: string
  decision: 'allow' | 'deny'
  /**
   * How far the answer reaches: this request, the rest of the session, or beyond it.
   */
  tier: 'once' | 'session' | 'always'
  send: AnswerPayload
}

export type AnswerPayload =
  | { kind: 'permission'; optionId: string; cacheForSession?: true }
  | { kind: 'approval'; decision: 'approve' | 'deny'; grant?: ApprovalGrantScope }

export interface AskedPermission {
  sessionId: string
  requestId: string
  what: string
  toolKind?: ToolKind
  options: readonly PermissionOption[]
}

export interface AnswerLabels {
  allow: string
  deny: string
  approve: string
  approveSession: string
  approveAlways: string
  options: PermissionLabels
}

/** Undefined for a request that can neither be allowed nor denied. */
export function permissionAnswerSheet(request: AskedPermission, labels: AnswerLabels): AnswerSheet | undefined {
  const { sessionId, requestId, what, toolKind, options } = request
  // Prefers the one-time option wherever it stands in the list, and otherwise takes the first of
  // the same family. From allow_always and allow_once it picks allow_once; if only reject_always
  // is offered, that becomes the denial.
  const choiceOf = (kind: 'allow' | 'reject') =>
    options.find((option) => option.kind === `${kind}_once`) ?? options.find((option) => option.kind.startsWith(kind))
  const [allow, deny] = [choiceOf('allow'), choiceOf('reject')]
  if (!allow && !deny) return undefined

  const answer = (option: PermissionOption, decision: Answer['decision'], label: string): Answer => ({
    id: option.optionId,
    label,
    decision,
    tier: 'once',
    send: { kind: 'permission', optionId: option.optionId },
  })
  // Filled by the callback below when a button is clicked, which is how the payload behind each
  // button is found out without sending it.
  let sent: AnswerPayload | undefined
  const buttons = permissionOptionChoice(
    options,
    (optionId, cache) => void (sent = { kind: 'permission', optionId, ...cache }),
    labels.options,
    toolKind && { kind: toolKind },
  )
  const broader = buttons.flatMap((button): Answer[] => {
    const { id, decision, rulePreview } = button
    // Denials have no place among the broader answers, and the option already used for the plain
    // allow would otherwise appear twice.
    if (decision !== 'allow' || id === allow?.optionId) return []
    // Cleared before each click; a button whose click sends nothing would otherwise inherit the
    // payload of the one before it.
    sent = undefined
    button.onClick()
    // The cast is needed because TypeScript doesn't see that the click assigns the variable, and
    // would take it for undefined.
    const send = sent as AnswerPayload | undefined
    if (!send) return []
    // The cache flag marks an answer for the session; any other broader allowance counts as
    // 'always'.
    const tier = 'cacheForSession' in send && send.cacheForSession ? 'session' : 'always'
    const label = rulePreview ? `${button.label}: ${rulePreview}` : button.label
    return [{ id, label, decision, tier, send }]
  })
  return {
    target: { kind: 'permission', sessionId, requestId },
    what,
    ...(allow && { allow: answer(allow, 'allow', labels.allow) }),
    broader,
    ...(deny && { deny: answer(deny, 'deny', labels.deny) }),
  }
}

export function approvalAnswerSheet(approval: PendingApproval, what: string, labels: AnswerLabels): AnswerSheet {
  // Without a grant this is the plain approval of tier 'once'. With the grant 'session' the id
  // becomes 'approve:session', the tier 'session', and the payload carries the grant, so ids stay
  // distinct within a sheet.
  const approve = (id: string, label: string, grant?: ApprovalGrantScope): Answer => ({
    id,
    label,
    decision: 'allow',
    tier: grant ?? 'once',
    send: { kind: 'approval', decision: 'approve', ...(grant && { grant }) },
  })
  return {
    target: { kind: 'approval', approval },
    what,
    allow: approve('approve', labels.approve),
    broader: approvalGrantScopes(approval).map((grant) =>
      approve(`approve:${grant}`, grant === 'session' ? labels.approveSession : labels.approveAlways, grant),
    ),
    deny: {
      id: 'deny',
      label: labels.deny,
      decision: 'deny',
      tier: 'once',
      send: { kind: 'approval', decision: 'deny' },
    },
  }
}
