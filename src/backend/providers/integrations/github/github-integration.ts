import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type { WriteConnection } from '#backend/providers/clients/github/app/writes.ts'
import {
  issueWriteFailureOf,
  pullRequestWriteFailureOf,
  refuse,
} from '#backend/providers/clients/github/writes/write-failures.ts'
import type { IssueWriteInput, IssueWriteResult } from '#common/providers/issue-writes.ts'
import { isValidIssueWriteInput } from '#common/providers/write-checks.ts'
import type {
  PullRequestWriteIdentity,
  PullRequestWriteInput,
  WriteRepository,
} from '#common/providers/pull-request-writes.ts'
import type { ProviderSession } from '../frame/session.ts'
import type { GitHubAccess } from './access.ts'
import { GitHubIntegrationBase } from './github-integration-base.ts'

/**
 * The account and installation that the person saw when they requested a write. It is refused if the connection has
 * another one by now.
 */
export interface WriteExpectation {
  expectedLogin?: string
  /** The installation's address; required for an Enterprise Server. */
  installationOrigin?: string
}

type Send<Answer> = (access: GitHubAccess, connection: WriteConnection) => Promise<Answer>

/**
 * The integration for GitHub's own service. Its writes go through a named connection, are never repeated, and answer
 * failures instead of throwing them.
 */
export class GitHubIntegration extends GitHubIntegrationBase {
  protected apiBaseUrlFor(_session: ProviderSession): string | undefined {
    return undefined
  }

  protected webRootFor(_session: ProviderSession): string {
    return `https://${this.domain}`
  }

  async mutateIssue(
    connectionId: string,
    input: IssueWriteInput,
    expected: WriteExpectation = {},
  ): Promise<IssueWriteResult> {
    if (!isValidIssueWriteInput(input)) return refuse('invalid-input')
    let isDispatched = false
    try {
      return await this.#through('mutateIssue', connectionId, expected, async ({ client, call }, connection) => {
        isDispatched = true
        const result = await client.mutateIssue(call, input, connection)
        // What was resolved with a session that has since been replaced may be another account's view.
        const isStale =
          result.ok && (input.action === 'read' || input.action === 'resolve') && !(await connection.isSessionCurrent())
        return isStale ? refuse('no-connection') : result
      })
    } catch (error) {
      const failure = issueWriteFailureOf(error)
      return failure.reason === 'unknown' && !isDispatched ? { ...failure, mutationDispatched: false } : failure
    }
  }

  writePullRequest(connectionId: string, input: PullRequestWriteInput, expected: WriteExpectation = {}) {
    return this.#through('writePullRequest', connectionId, expected, ({ client, call }, connection) =>
      client.writePullRequest(call, input, connection).finally(() => this.ctx.cache.deletePullRequests()),
    ).catch(pullRequestWriteFailureOf)
  }

  resolvePullRequestWriteTarget(
    connectionId: string,
    identity: PullRequestWriteIdentity,
    expected: WriteExpectation = {},
  ) {
    return this.#through('resolvePullRequestWriteTarget', connectionId, expected, ({ client, call }, connection) =>
      client.resolvePullRequestWriteTarget(call, identity, connection),
    ).catch(pullRequestWriteFailureOf)
  }

  getPullRequestCreateCapability(connectionId: string, repository: WriteRepository, expected: WriteExpectation = {}) {
    return this.#through('getPullRequestCreateCapability', connectionId, expected, ({ client, call }, connection) =>
      client.getPullRequestCreateCapability(call, repository, connection),
    ).catch(pullRequestWriteFailureOf)
  }

  /** The login of a connection. GitHub is asked for it, because the stored name of an account may be outdated. */
  readConnectionLogin(connectionId: string, expected: WriteExpectation = {}) {
    return this.#through(
      'readConnectionLogin',
      connectionId,
      expected,
      async ({ client, call }, { onUnauthorized }) => {
        const login = await client.getIssueWriteViewer(call, onUnauthorized)
        return login ? { ok: true as const, login } : refuse('no-connection')
      },
    ).catch(pullRequestWriteFailureOf)
  }

  /**
   * Sends something with the connection's session, if that is the expected one. The outcome is counted only while it
   * still is.
   */
  async #through<Answer extends { ok: boolean }>(
    method: string,
    connectionId: string,
    { expectedLogin, installationOrigin }: WriteExpectation,
    send: Send<Answer>,
  ) {
    const session = await this.resolveReadSessionOrThrow(connectionId)
    if (session?.id !== connectionId || !session.accessToken) return refuse('no-connection')
    const access = await this.accessOf(session)
    const { client, call } = access
    if (call.baseUrl && new URL(call.baseUrl).origin !== installationOrigin) return refuse('no-connection')

    const { isCurrent } = this.authenticationService.trackStoredSession(this.id, session)
    const seen = { unauthorized: false }
    const onUnauthorized = () => void (seen.unauthorized = true)
    try {
      if (
        expectedLogin !== undefined &&
        !namesEqual(await client.getIssueWriteViewer(call, onUnauthorized), expectedLogin)
      ) {
        return refuse('no-connection')
      }
      const answer = await send(access, { isSessionCurrent: isCurrent, onUnauthorized })
      if (answer.ok && (await isCurrent())) this.resetRequestExceptionCount(method, connectionId)
      return answer
    } finally {
      if (seen.unauthorized && (await isCurrent()))
        this.handleConnectionAuthenticationRejection(connectionId, true, session.accessToken)
    }
  }
}

/** The integration for one installation of GitHub Enterprise Server. */
export class GitHubEnterpriseIntegration extends GitHubIntegration {
  protected override apiBaseUrlFor(session: ProviderSession): string {
    return `${this.webRootFor(session)}/api/v3`
  }

  protected override webRootFor(session: ProviderSession): string {
    return this.getSelfManagedInstallationUrl(session).replace(/\/api(?:\/v3)?$/, '')
  }
}
