import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'
import { readOptionalText, requireText } from './request-checks.ts'

/** What agents may not do alone, and what wakes them. */
export const createApprovalHandlers = ({ approvals, inbox }: Pick<BackendServices, 'approvals' | 'inbox'>) =>
  ({
    listPendingApprovals: () => approvals.listPending(),
    resolveApproval: (approvalId, decision, grant, choice) =>
      approvals.resolve(
        requireText(approvalId, 'approvalId'),
        requireText(decision, 'decision'),
        readOptionalText(grant),
        readOptionalText(choice),
      ),
    listApprovalGrants: () => approvals.listAlways(),
    revokeApprovalGrant: (grantId) => approvals.revoke(requireText(grantId, 'grantId')),
    resumeInboxWakes: (sessionId) => inbox.resumeWakes(requireText(sessionId, 'sessionId')),
  }) satisfies HandlerSet<'agent'>
