import { listIssueWriteRepositories } from '#backend/providers/data/writes/write-repositories.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * Requests for writing to GitHub. The services check their arguments themselves, and answer the reason of a refusal.
 */
export const createProviderWriteHandlers = ({ providerActions }: Pick<BackendServices, 'providerActions'>) => {
  const { access, pullRequestWrites, issueWrites } = providerActions
  return {
    ...pullRequestWrites,
    writeIssue: issueWrites.writeIssue,
    deleteIssue: issueWrites.deleteIssue,
    listIssueWriteRepositories: checked([id], (connectionId) => listIssueWriteRepositories(access, connectionId)),
  } satisfies HandlerSet<'provider'>
}
