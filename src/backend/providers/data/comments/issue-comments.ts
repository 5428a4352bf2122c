/*
 * Turns an unchecked request into an issue's newest comments: it derives the target from the
 * address, resolves a token for it and picks the API base and page reader by the target's kind.
 * Expected obstacles, such as no connection or a refusal, come back as an `unavailable` answer
 * with a reason. Other failures while resolving the token or reading are logged and thrown as a
 * `CodedError`.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { IssueCommentsAnswer } from '#common/providers/item-texts.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { gitHubApiUrl } from '#backend/providers/clients/github/model/github-service.ts'
import { resolveApiRootForPath } from '#backend/providers/integrations/credentials/item-paths.ts'
import { createApiRequest, UpstreamStatusError, type JiraApiBase } from './api-requests.ts'
import { readGitHubComments, readGitHubNodeComments, readGitLabComments, readJiraComments } from './comment-pages.ts'
import { commentTargetFor, type CommentTarget } from './item-targets.ts'
import type { ItemToken, ItemTokens } from './item-tokens.ts'

export interface ItemReadNeighbours {
  logger: ScopedLogger
  fetch: Fetch
  resolveToken: ItemTokens['resolveToken']
  jiraApiBase: JiraApiBase
}

const gitHubHeaders = { Accept: 'application/vnd.github+json', 'X-GitHub-Api-Version': '2022-11-28' }

/**
 * Keeps the reason's literal type, so that the answer fits the exact reasons its type allows.
 */
const unavailable = <const Reason>(reason: Reason) => ({ status: 'unavailable', reason }) as const

/** Creates the reader of an issue's newest comments. It accepts requests in any form and checks them. */
export function createIssueCommentsReader({ logger, fetch, resolveToken, jiraApiBase }: ItemReadNeighbours) {
  // Gives undefined when no API base can be found for the target, which the caller reports as
  // `refused`.
  async function read(providerId: ProviderId, target: CommentTarget, token: ItemToken, nodeId: string | undefined) {
    if (target.kind === 'github') {
      const isCloud = providerId === 'github'
      const base = isCloud ? gitHubApiUrl : `${target.url.origin}/api/v3`
      const request = createApiRequest(fetch, base, token, gitHubHeaders)
      // The node id serves only GitHub's own service, for which `askGitHub` writes its queries.
      // Otherwise owner, repository and number identify the issue.
      return isCloud && nodeId ? readGitHubNodeComments(request, nodeId) : readGitHubComments(request, target)
    }
    if (target.kind === 'gitlab') {
      const root = resolveApiRootForPath(target.url, target.path, token.domain)
      const request = root && createApiRequest(fetch, `${root.apiRoot}/api/v4`, token)
      // The project path comes from `root`, because it must match the API root that was resolved
      // with it.
      return root && request && readGitLabComments(request, target.url, root.path, target.iid)
    }
    // The token's domain takes precedence over the base derived from the issue's address.
    const site = { url: target.url, base: token.domain ?? target.base }
    const base = await jiraApiBase(site, providerId === 'jira' ? 'jira' : 'jiraServer', token)
    return base ? readJiraComments(createApiRequest(fetch, `${base}/rest/api/2`, token), target) : undefined
  }

  return async (request: unknown): Promise<IssueCommentsAnswer> => {
    const { providerId, issueUrl, githubIssueNodeId } = recordOf(request) ?? {}
    if (!isProviderId(providerId) || typeof issueUrl !== 'string') return unavailable('unsupported')
    // Checked before a token is resolved, so an unsupported address never leads to a token lookup.
    const target = commentTargetFor(providerId, issueUrl)
    if (!target) return unavailable('unsupported')
    try {
      const token = await resolveToken(providerId, target.url)
      if (!token) return unavailable('no-connection')
      const result = (await read(providerId, target, token, textOf(githubIssueNodeId))) ?? 'refused'
      // A string is a reason, either `refused` or `unconfirmed`; only an object holds comments.
      return typeof result === 'string' ? unavailable(result) : { status: 'ok', ...result, readKey: token.readKey }
    } catch (err) {
      const upstream = err instanceof UpstreamStatusError ? err : undefined
      const fields = { host: target.url.host, provider: providerId, status: upstream?.status }
      // A 404 ends here as an ordinary answer. A 403 with `retry-after` isn't refused, so it is
      // logged as a warning and thrown.
      if (upstream?.refused) {
        logger.debug('issue comments refused', fields)
        return unavailable('refused')
      }
      logger.warn('issue comments read failed', { ...fields, err })
      // The caller gets a general message, while the status and the original error go to the log.
      throw new CodedError('comments_unavailable', 'Unable to load comments from the provider.', {
        kind: 'unavailable',
      })
    }
  }
}
