/*
 * Answers three kinds of requests about pull requests: whether one can be created, what a write
 * would find, and the write itself. Each request is validated first, and a refusal goes back
 * before a lease is taken. The two reads run through `prepare`, which discards an answer once its
 * lease has lapsed. The write takes its own lease, because its result must survive such a lapse,
 * and it tells `afterWrite` when earlier reads may be outdated.
 */
import { parseDomain } from '#common/providers/addresses/hosts.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import type { PullRequestWriteResult, WriteRepository } from '#common/providers/pull-request-writes.ts'
import type { PullRequestWriteAnswer, WriteTarget } from '#common/providers/write-requests.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { RoutedWrite } from '#backend/providers/integrations/github/write-routing.ts'
import type { ConnectionAccess } from '../connections/access.ts'
import { refuse, validateItemIdentity, validatePullRequestWrite, validatePullRequestWriteTarget } from './validation.ts'
import { takeWriteLease } from './write-lease.ts'

interface Neighbours {
  access: ConnectionAccess
  logger: ScopedLogger
  /** Called when what was read of pull requests may be outdated. */
  afterWrite: (answer: PullRequestWriteAnswer, target: WriteTarget) => void
}

/**
 * An unknown outcome counts because the write may have been applied. A changed head or base counts
 * because the pull request is then no longer as the caller knew it.
 */
const mayHaveChanged = (result: PullRequestWriteResult) =>
  result.ok || ['outcome-unknown', 'head-changed', 'base-changed'].includes(result.reason)

/** Writes to pull requests. It checks requests in any form. A problem with the host is an answer, never an error. */
export function createPullRequestWrites({ access, logger, afterWrite }: Neighbours) {
  async function prepare<Answer>(target: WriteTarget, read: RoutedWrite<Answer>) {
    const lease = await takeWriteLease(access, logger, target)
    const answer = lease && (await access.manager.withPullRequestWriteIntegration(lease.route, read))
    // The lease is checked again after the read, since the credential may have changed or the
    // connection may have gone in the meantime. The answer would then belong to a former session.
    return answer && lease?.isCurrent() ? answer : refuse('no-connection')
  }

  /**
   * Finds the present name of a repository. Remotes keep the old one after a repository was renamed, and a write must
   * not use that.
   */
  async function findPresentName({
    providerId,
    connectionId,
    domain = 'https://github.com',
    owner,
    repo,
  }: WriteTarget) {
    // A validated `github` target carries no `domain`, so the default above applies to it. The
    // remote is the origin of the domain followed by owner and repository.
    const { resolution } = await access.manager.resolveRepository({
      providerId: integrationIdOf(providerId)!,
      connectionId,
      remoteUrl: parseDomain(domain)!.origin + path`/${owner}/${repo}`,
    })
    // False unless the repository was found under another name, which spares the caller a second
    // request.
    const identity = resolution.status === 'resolved' && resolution.identity.renamed && resolution.identity
    return identity && { owner: identity.owner, repo: identity.name }
  }

  return {
    async getPullRequestCreateCapability(this: void, request: unknown) {
      const target = validatePullRequestWriteTarget(request)
      if ('ok' in target) return target
      const { connectionId, owner, repo } = target
      const ask = (repository: WriteRepository) =>
        prepare(target, (github, expected) => github.getPullRequestCreateCapability(connectionId, repository, expected))
      const answer = await ask({ owner, repo })
      // Only `not-found` can mean an old name, so any other refusal is returned without a lookup.
      const renamedTo = !answer.ok && answer.reason === 'not-found' && (await findPresentName(target))
      const atPresentName = renamedTo && (await ask(renamedTo))
      // The second answer counts only if it succeeded; otherwise the caller gets the first
      // `not-found`. `renamedTo` gives the name that worked.
      return atPresentName && atPresentName.ok ? { ...atPresentName, renamedTo } : answer
    },

    async resolvePullRequestWriteTarget(this: void, request: unknown) {
      const target = validatePullRequestWriteTarget(request)
      if ('ok' in target) return target
      const identity = validateItemIdentity(request, target)
      if (!identity) return refuse('invalid-input')
      return prepare(target, (github, expected) =>
        github.resolvePullRequestWriteTarget(target.connectionId, identity, expected),
      )
    },

    async writePullRequest(this: void, request: unknown): Promise<PullRequestWriteAnswer> {
      const target = validatePullRequestWriteTarget(request)
      // Only a refusal has an `ok` field; a valid target has none.
      if ('ok' in target) return target
      const input = validatePullRequestWrite(request, target)
      if (!input) return refuse('invalid-input')
      // `prepare` would turn a finished write into `no-connection` when the lease lapses, and the
      // caller would take it for a write that was never sent.
      const lease = await takeWriteLease(access, logger, target)
      if (!lease) return refuse('no-connection')

      const result = await access.manager
        .withPullRequestWriteIntegration(lease.route, (github, expected) =>
          github.writePullRequest(target.connectionId, input, expected),
        )
        .catch((err: unknown) => {
          // An error doesn't show whether the host applied the write. `outcome-unknown` says so,
          // and it passes `mayHaveChanged`, so `afterWrite` still runs.
          logger.warn('a pull request write ended without an answer', { action: input.action, err })
          return refuse('outcome-unknown')
        })
      // If the lease lapsed during a successful write, the success and its status are still
      // reported, but everything else in the result is dropped.
      const answer = result.ok && !lease.isCurrent() ? { ok: true as const, status: result.status } : result
      if (mayHaveChanged(result)) afterWrite(answer, target)
      return answer
    },
  }
}
