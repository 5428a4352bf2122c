/*
 * Finds the answers that the palette can offer for waiting requests, and gives them. answersFor
 * turns the sessions' pending permissions, or else the pending approvals, into an answer sheet;
 * answer sends a chosen answer of that sheet by the route its kind needs and announces the result.
 * Both close over the same sessions, approvals and labels, and are rebuilt together when one of
 * these changes.
 */
import { useMemo } from 'react'
import type { NeedsYouRow } from '#common/attention/needs-you.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '../data/roster.ts'
import { useAllPlanNotes } from '../plan/plan-notes.ts'
import { approvalFactsText } from '../transcript/requests/approvals/facts-text.ts'
import { approvalKindName } from '../transcript/requests/approvals/kind-names.ts'
import {
  resolveApprovalFlow,
  useApprovalResolveDeps,
  useApprovals,
} from '../transcript/requests/approvals/use-session-approvals.ts'
import { acpActionLabels } from '../transcript/requests/permissions/answers.ts'
import {
  approvalAnswerSheet,
  askerOf,
  permissionAnswerSheet,
  type Answer,
  type AnswerLabels,
  type AnswerSheet,
} from './answer-sheet.ts'

/**
 * Constants rather than literals in the hook: a new empty array on each render would rebuild the
 * memoized answers while the data is still absent.
 */
const noSessions: readonly SessionRecord[] = []
const noApprovals: readonly never[] = []

/** The messages for answers that had another effect than they say. */
const outcomeTexts: Partial<Record<string, PlainMessageKey>> = {
  'already-decided': 'answerSheet.announce.alreadyAnswered',
  changed: 'answerSheet.announce.changed',
  expired: 'answerSheet.announce.expired',
}

interface AskedPlace extends Pick<NeedsYouRow, 'taskId' | 'sessionId'> {
  requestId?: string
}

/** The answers to waiting requests, and the function that gives them. */
export function usePaletteAnswers() {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { data: sessions = noSessions } = useAgentSessions()
  const { pending: approvals = noApprovals } = useApprovals()
  const planNotes = useAllPlanNotes()
  const deps = useApprovalResolveDeps()
  // Memoized because decide is a dependency of the answers below, and a new function on each
  // render would undo their memo.
  const decide = useMemo(() => resolveApprovalFlow(deps), [deps])
  // Kept, so that the palette draws its rows anew only when an answer changes.
  return useMemo(() => {
    const labels: AnswerLabels = {
      allow: t('permission.allow'),
      deny: t('approvals.action.deny'),
      approve: t('approvals.action.approve'),
      approveSession: t('goToFile.answer.approveSession'),
      approveAlways: t('goToFile.answer.approveAlways'),
      options: acpActionLabels(t),
    }

    /** Without a request id: the answers to the first request of the session, or of the task. */
    const answersFor = ({ taskId, sessionId, requestId }: AskedPlace): AnswerSheet | undefined => {
      // A session id, if given, decides alone; the task id counts only without one. Otherwise one
      // task may yield several sessions, which are searched in roster order.
      const own = sessions.filter((session) =>
        sessionId === undefined ? session.taskId === taskId : session.id === sessionId,
      )
      for (const session of own) {
        const request = session.pendingRequests?.find(
          (each) => each.kind === 'permission' && (requestId === undefined || each.requestId === requestId),
        )
        // Such a request can be answered only in the program's own dialog.
        if (request?.kind !== 'permission' || request.answerInTerminal) continue
        const { requestId: id, title, toolKind, options } = request
        // Only in the session do people see that the agent doesn't know their changes to its plan yet.
        if (toolKind === 'switch_mode' && planNotes[session.id]) continue
        const asked = { sessionId: session.id, requestId: id, what: title, options, ...(toolKind && { toolKind }) }
        const sheet = permissionAnswerSheet(asked, labels)
        // No sheet means that the request has neither an allowing nor a denying option, so the
        // search goes on with the next session.
        if (sheet) return sheet
      }
      // Reached only when no permission gave a sheet. The approval must still be pending, must
      // match the request id if there is one, and must come from one of the sessions found above.
      const approval = approvals.find(
        ({ id: approvalId, status, requesterSessionId }) =>
          status === 'pending' &&
          (requestId === undefined || requestId === approvalId) &&
          own.some(({ id }) => id === requesterSessionId),
      )
      if (!approval) return undefined
      const kind = approvalKindName(t, approval.kind)
      const { approveAlways, approveSession } = labels
      // The broader answers name the kind of approval, since that is what they will cover; the
      // plain labels stay as they are.
      return approvalAnswerSheet(approval, approvalFactsText(t, approval.facts).summary, {
        ...labels,
        approveSession: `${approveSession}: ${kind}`,
        approveAlways: `${approveAlways}: ${kind}`,
      })
    }

    const answer = async ({ target }: AnswerSheet, { decision, send }: Answer): Promise<void> => {
      const done = decision === 'allow' ? 'answerSheet.announce.approved' : 'answerSheet.announce.denied'
      // Outcomes in outcomeTexts get their own message and all others the plain success text:
      // 'expired' is announced as such, while 'answered' isn't listed and so gives approved or
      // denied. An undefined outcome counts as already decided.
      const announce = (outcome: string | undefined) =>
        announceText(t(outcomeTexts[outcome ?? 'already-decided'] ?? done))
      // Both kinds are compared so that TypeScript narrows the target and the payload together; a
      // mismatched pair sends nothing.
      if (target.kind === 'permission' && send.kind === 'permission') {
        try {
          // An agent call without a result means that the answer went through. It needs a name
          // here, because announce would read undefined as 'already-decided'.
          announce((await agent.answerRequest(target.sessionId, target.requestId, send)) ?? 'answered')
        } catch (error) {
          // The id is tied to the request, so the failures of different requests stay apart.
          toast.error({
            id: `answer:${target.requestId}`,
            title: t('agent.response.permissionFailed'),
            cause: error,
          })
        }
      }
      if (target.kind === 'approval' && send.kind === 'approval') {
        // A failure shows itself, and leaves the approval as it was.
        await decide(target.approval, send.decision, send.grant).then(announce, () => {})
      }
    }
    // Prefers the session's label, then the name that the approval itself carries, which helps
    // when the session isn't in the list, then the adapter's name. The result may be empty.
    const sessionNameOf = (sheet: AnswerSheet): string => {
      const { target } = sheet
      const session = sessions.find(({ id }) => id === askerOf(sheet))
      const asker = target.kind === 'approval' ? target.approval.requesterSessionName : undefined
      return session?.label ?? asker ?? session?.adapterName ?? ''
    }
    return { answersFor, answer, sessionNameOf }
  }, [t, agent, sessions, approvals, planNotes, decide])
}
