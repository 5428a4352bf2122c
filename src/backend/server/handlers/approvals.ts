/*
 * Carries a page's decisions to the approvals service, and its wish to resume wakes to the inbox.
 * The grant and the choice may be left out, but the approval's id and the decision may not. The
 * service judges what the values mean.
 */
import type { BackendServices } from '../services.ts'
import { checked, id, optionalText } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Requests about actions for which agents need an approval, and about what wakes agents. */
export const createApprovalHandlers = ({ approvals, inbox }: Pick<BackendServices, 'approvals' | 'inbox'>) =>
  ({
    listPendingApprovals: () => approvals.listPending(),
    resolveApproval: checked([id, id, optionalText, optionalText], (approvalId, decision, grant, choice) =>
      approvals.resolve(approvalId, decision, grant, choice),
    ),
    listApprovalGrants: () => approvals.listAlways(),
    revokeApprovalGrant: checked([id], (grantId) => approvals.revoke(grantId)),
    resumeInboxWakes: checked([id], (sessionId) => inbox.resumeWakes(sessionId)),
  }) satisfies HandlerSet<'agent'>
