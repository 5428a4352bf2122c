import { isCancellation } from '#common/async/cancellation.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'
import type { GraphQLAnswer } from '#backend/providers/clients/core/graphql.ts'
import { assertPositiveInteger, clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { versionedRestHeaders } from '../model/github-service.ts'
import type { PagedConnection, PullRequestNode, StackResource } from '../model/nodes.ts'
import {
  accountFields,
  pageInfoFields,
  pullRequestFieldGroups,
  pullRequestFields,
  type PullRequestFeatures,
  type PullRequestFieldGroup,
} from '../model/selections.ts'
import { toPullRequestComment, type CommentNode } from './comments.ts'
import { fetchMultipleRESTPages, graphQLPageSize, required, toPage, type GitHubConnection } from './connection.ts'
import { toPullRequestRecord, toStackRecord } from './records.ts'
import { mostSimultaneousPages } from './repository-reads.ts'

/** The selection for this installation, by the features that turn out to be there. */
export async function pullRequestRecordFields(
  github: GitHubConnection,
  groups: readonly PullRequestFieldGroup[] = pullRequestFieldGroups,
) {
  const fullId = await github.fullDatabaseIdField('PULL_REQUEST_FULL_DATABASE_ID')
  return (features: PullRequestFeatures) => `${pullRequestFields({ groups }, features)} ${fullId}`
}

/** Null for a pull request that doesn't exist; one that was refused is a failure. */
function toSingle(node: Partial<PullRequestNode> | null | undefined, answer: GraphQLAnswer<unknown>, message: string) {
  if (node?.id) return { data: toPullRequestRecord(node as PullRequestNode) }
  const isMissing = answer.data && (answer.errors ?? []).every(({ type }) => type === 'NOT_FOUND')
  return { data: isMissing ? null : required<never>(undefined, answer, message) }
}

export const pullRequestReads = {
  async getPullRequestForRepo(github: GitHubConnection, { repo, number }: { repo: RepositoryInput; number: number }) {
    const fields = await pullRequestRecordFields(github)
    const answer = await github.requestPullRequestQuery<{ repository: { pullRequest: PullRequestNode | null } | null }>(
      (features) => `query getPullRequest($owner: String!, $name: String!, $number: Int!) {
        repository(owner: $owner, name: $name) { pullRequest(number: $number) { ${fields(features)} } }
      }`,
      { owner: repo.namespace, name: repo.name, number },
    )
    return toSingle(answer.data?.repository?.pullRequest, answer, 'Could not fetch pull request by number')
  },

  async getPullRequestByGraphQLId(github: GitHubConnection, { graphQLId }: { graphQLId: string }) {
    const fields = await pullRequestRecordFields(github)
    const answer = await github.requestPullRequestQuery<{ node: Partial<PullRequestNode> | null }>(
      (features) =>
        `query getPullRequest($graphQLId: ID!) { node(id: $graphQLId) { ... on PullRequest { ${fields(features)} } } }`,
      { graphQLId },
    )
    return toSingle(answer.data?.node, answer, 'Could not fetch pull request by id')
  },

  /** Both null when it can't be read. */
  async getPullRequestDescription(
    github: GitHubConnection,
    { repo, number }: { repo: RepositoryInput; number: number },
  ) {
    const address = path`/repos/${repo.namespace}/${repo.name}/pulls/${number}`
    try {
      const headers = { Accept: 'application/vnd.github.full+json' }
      const { body } = await github.rest<{ body: string | null; body_html?: string }>(address, { headers })
      return { data: { description: body.body ?? '', descriptionHtml: body.body_html ?? null } }
    } catch (error) {
      if (isCancellation(error)) throw error
      return { data: { description: null, descriptionHtml: null } }
    }
  },

  async getPullRequestStacksForRepo(
    github: GitHubConnection,
    input: {
      repo: RepositoryInput
      page?: number
      pageSize?: number
      pullRequestNumber?: number
      simultaneousPagesToFetch?: number
    },
  ) {
    const method = 'getPullRequestStacksForRepo'
    const { repo, page = 1, pageSize, pullRequestNumber, simultaneousPagesToFetch: count = 1 } = input
    if (count > mostSimultaneousPages) {
      const message = `GitHub requires "simultaneousPagesToFetch" to be at most ${mostSimultaneousPages} for ${method} (received ${count}).`
      throw new ProviderArgumentError('github', message)
    }
    assertPositiveInteger('page', page, method)
    if (pullRequestNumber !== undefined) assertPositiveInteger('pullRequestNumber', pullRequestNumber, method)
    if (pageSize !== undefined && pageSize > 0) assertPositiveInteger('pageSize', pageSize, method)

    const size = clampPageSize(pageSize, 100, 100)
    const read = (number: number) =>
      github.rest<StackResource[] | null>(path`/repos/${repo.namespace}/${repo.name}/stacks`, {
        query: { per_page: size, pull_request: pullRequestNumber, page: number },
        headers: versionedRestHeaders,
      })
    return fetchMultipleRESTPages(page, count, read, toStackRecord, size)
  },

  async getCommentsForPullRequest(
    github: GitHubConnection,
    { repo, pullRequestNumber, cursor }: { repo: RepositoryInput; pullRequestNumber: number; cursor?: string },
  ) {
    const fullId = await github.fullDatabaseIdField('ISSUE_FULL_DATABASE_ID')
    const author = `author { ${accountFields} ... on User { login ${github.emailField} } }`
    const answer = await github.graphql<{
      repository: { pullRequest: { comments: PagedConnection<CommentNode> } | null } | null
    }>(
      `query getCommentsForPullRequest($owner: String!, $name: String!, $number: Int!, $cursor: String) {
        repository(owner: $owner, name: $name) {
          pullRequest(number: $number) {
            comments(first: ${graphQLPageSize}, after: $cursor) {
              ${pageInfoFields} nodes { id databaseId ${fullId} body url publishedAt ${author} }
            }
          }
        }
      }`,
      { owner: repo.namespace, name: repo.name, number: pullRequestNumber, cursor },
    )
    const comments = answer.data?.repository?.pullRequest?.comments
    return toPage(required(comments, answer, 'Could not fetch pull request comments'), toPullRequestComment)
  },
}
