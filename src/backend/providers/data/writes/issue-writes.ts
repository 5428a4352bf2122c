import { recordOf } from '#common/json/read.ts'
import { connectionBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { IssueWriteIdentity, IssueWriteInput } from '#common/providers/issue-writes.ts'
import type { IssueWriteAnswer, WriteTarget } from '#common/providers/write-requests.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ConnectionAccess } from '../connections/access.ts'
import { refuse, validateIssueWrite, validateIssueWriteTarget, validateItemIdentity } from './validation.ts'
import { takeWriteLease, type WriteConnection } from './write-lease.ts'

interface Neighbours {
  access: ConnectionAccess
  logger: ScopedLogger
  /** Drops the searches of one connection, or of all GitHub connections. */
  invalidateIssueSearches: (connectionId?: string) => void
  /** Called when a write was applied, or may have been. */
  afterWrite: (
    answer: IssueWriteAnswer,
    input: Exclude<IssueWriteInput, { action: 'read' }>,
    target: WriteTarget,
  ) => void
}

/** Writes to issues. It checks requests in any form. A problem with the host is an answer, never an error. */
export function createIssueWrites({ access, logger, invalidateIssueSearches, afterWrite }: Neighbours) {
  const { manager, catalogue } = access

  async function readLogin(connection: WriteConnection) {
    const lease = await takeWriteLease(access, logger, { ...connection, expectedLogin: undefined })
    const answer =
      lease &&
      (await manager.withPullRequestWriteIntegration(lease.route, (github, expected) =>
        github.readConnectionLogin(connection.connectionId, expected),
      ))
    if (!answer || !lease?.isCurrent()) return refuse('no-connection')
    return !answer.ok && answer.reason === 'forbidden' ? refuse('no-connection') : answer
  }

  function invalidateSearches({ providerId, domain }: WriteTarget) {
    if (providerId === 'github') return invalidateIssueSearches()
    for (const connection of catalogue.listedConnections(providerId)) {
      if (normalizeDomain(connectionBaseUrl(connection)) === normalizeDomain(domain))
        invalidateIssueSearches(connection.tokenId)
    }
  }

  /**
   * Sends a write. All writes go through this, where the integration compares `expectedLogin` with the session with
   * which it then writes.
   */
  async function sendIssueWrite(target: WriteTarget, input: IssueWriteInput): Promise<IssueWriteAnswer> {
    const lease = await takeWriteLease(access, logger, target)
    if (!lease) return refuse('no-connection')
    const result: IssueWriteAnswer = await manager.mutateIssue({ ...input, ...lease.route }).catch((err: unknown) => {
      logger.warn('an issue write ended without an answer', { action: input.action, err })
      return refuse('unknown')
    })
    if (input.action === 'read' || input.action === 'resolve')
      return lease.isCurrent() ? result : refuse('no-connection')
    if (!result.ok && (result.reason !== 'unknown' || result.mutationDispatched === false)) return result

    const answer: IssueWriteAnswer = !result.ok
      ? { ...result, applied: 'maybe' }
      : lease.isCredentialCurrent()
        ? result
        : {
            ...refuse('unknown'),
            supersededWrite: true,
            ...(input.action === 'delete' && { deletedNodeId: result.issue.nodeId }),
          }
    invalidateSearches(target)
    afterWrite(answer, input, target)
    return answer
  }

  return {
    sendIssueWrite,
    /** The login of a connection to GitHub, or with `domain` to that Enterprise Server. */
    readGitHubConnectionLogin: (connectionId: string, domain?: string) =>
      readLogin({ providerId: domain ? 'githubEnterprise' : 'github', connectionId, domain }),
    /** The issue with this number, as this connection sees it now. */
    readIssueForWrite: ({ number, ...target }: WriteTarget & { number: number }) =>
      sendIssueWrite(target, { action: 'read', owner: target.owner, repo: target.repo, number }),
    /** The issue as a write would find it. With the `intent` of deleting it, also whether the connection may do so. */
    resolveIssueWriteTarget: ({
      number,
      expectedNodeId,
      intent,
      ...target
    }: WriteTarget & IssueWriteIdentity & { intent?: 'delete' }) =>
      sendIssueWrite(target, {
        action: 'resolve',
        owner: target.owner,
        repo: target.repo,
        number,
        expectedNodeId,
        intent,
      }),

    async writeIssue(this: void, request: unknown): Promise<IssueWriteAnswer> {
      const target = validateIssueWriteTarget(request)
      if ('ok' in target) return target
      const input = validateIssueWrite(request, target)
      return input ? sendIssueWrite(target, input) : refuse('invalid-input')
    },

    async deleteIssue(this: void, request: unknown): Promise<IssueWriteAnswer> {
      const target = validateIssueWriteTarget(request)
      if ('ok' in target) return target
      const identity = validateItemIdentity(request, target)
      if (!identity) return refuse('invalid-input')
      if (recordOf(request)?.confirmed !== true) return refuse('confirmation-required')
      return sendIssueWrite(target, { ...identity, action: 'delete' })
    },
  }
}
