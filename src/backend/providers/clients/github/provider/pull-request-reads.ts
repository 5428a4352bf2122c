/*
 * Reads pull requests, their descriptions, comments and stacks, as functions that take the
 * connection first. Single pull requests and comments go through `github.ask`, which answers a
 * `Found` that is unwrapped or thrown before it is mapped; descriptions and stacks go through
 * `github.rest`. A missing pull request is an answer with null data, whereas comments that can't
 * be found are a failure.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'
import { assertPositiveInteger, clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { readPullRequest, readPullRequestComments, readPullRequestNode } from '../host/items.ts'
import type { Found } from '../host/read.ts'
import type { PullRequestNode } from '../model/nodes.ts'
import {
  databaseIdField,
  pullRequestFieldGroups,
  pullRequestFields,
  type PullRequestFieldGroup,
  type Selection,
} from '../model/selections.ts'
import { toPullRequestComment } from './comments.ts'
import {
  fetchMultipleRESTPages,
  graphQLPageSize,
  nameOf,
  required,
  toPage,
  type GitHubConnection,
} from './connection.ts'
import { htmlOf, toPullRequestRecord, toStackRecord } from './records.ts'
import { mostSimultaneousPages } from './repository-reads.ts'

/**
 * The result is a function of the server's abilities, because the selectable fields differ between
 * servers. The database id is added whatever the groups are, since `toPullRequestRecord` makes the
 * record's `id` with `databaseIdOf`.
 */
export const pullRequestRecordFields =
  (groups: readonly PullRequestFieldGroup[] = pullRequestFieldGroups): Selection =>
  (abilities) =>
    `${pullRequestFields({ groups }, abilities)} ${databaseIdField('PullRequest', abilities)}`

/** Makes a single pull request; null when it doesn't exist. One that was refused is a failure. */
const toSingle = (found: Found<Partial<PullRequestNode>>, message: string) => ({
  data: found.is === 'absent' ? null : toPullRequestRecord(required(found, message) as PullRequestNode),
})

export const pullRequestReads = {
  getPullRequestForRepo: async (
    github: GitHubConnection,
    { repo, number }: { repo: RepositoryInput; number: number },
  ) =>
    toSingle(
      await github.ask(readPullRequest({ ...nameOf(repo), number }, pullRequestRecordFields())),
      'Could not fetch pull request by number',
    ),

  async getPullRequestByGraphQLId(github: GitHubConnection, { graphQLId }: { graphQLId: string }) {
    // Any node id can be passed, also that of an issue. Such an answer is found but empty, and
    // mapping it would break on its missing repository.
    const found = await github.ask(readPullRequestNode(graphQLId, pullRequestRecordFields()))
    // The node of something else has none of the fields.
    if (found.is === 'found' && !found.value.id) return { data: null }
    return toSingle(found, 'Could not fetch pull request by id')
  },

  /** The description as text and HTML; both are null when it can't be read. */
  async getPullRequestDescription(
    github: GitHubConnection,
    { repo, number }: { repo: RepositoryInput; number: number },
  ) {
    try {
      // This media type makes GitHub send `body_html` next to `body`, which `htmlOf` reads.
      const headers = { Accept: 'application/vnd.github.full+json' }
      const target = { ...nameOf(repo), pull_number: number }
      const { body } = await github.rest('GET /repos/{owner}/{repo}/pulls/{pull_number}', target, { headers })
      // A pull request without a description gives an empty text, so that null keeps meaning that
      // the description couldn't be read.
      return { data: { description: body.body ?? '', descriptionHtml: htmlOf(body) } }
    } catch (error) {
      // A cancelled request must stay a cancellation; otherwise the caller would take it for an
      // unreadable description.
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
    // Each page is a request of its own and all start together, so the number is limited before
    // the first one is sent.
    if (count > mostSimultaneousPages) {
      const message = `GitHub requires "simultaneousPagesToFetch" to be at most ${mostSimultaneousPages} for ${method} (received ${count}).`
      throw new ProviderArgumentError('github', message)
    }
    assertPositiveInteger('page', page, method)
    if (pullRequestNumber !== undefined) assertPositiveInteger('pullRequestNumber', pullRequestNumber, method)
    // Zero and negative sizes skip this check and are left to `clampPageSize`; a fraction such as
    // 2.5 is refused.
    if (pageSize !== undefined && pageSize > 0) assertPositiveInteger('pageSize', pageSize, method)

    const size = clampPageSize(pageSize, 100, 100)
    const read = (number: number) =>
      github.rest('GET /repos/{owner}/{repo}/stacks', {
        ...nameOf(repo),
        per_page: size,
        pull_request: pullRequestNumber,
        page: number,
      })
    // `size` must be the one that was requested. With 30 per page, a full page would never reach
    // the default of 100, and the list would seem to end after the first pages.
    return fetchMultipleRESTPages(page, count, read, toStackRecord, size)
  },

  async getCommentsForPullRequest(
    github: GitHubConnection,
    { repo, pullRequestNumber, cursor }: { repo: RepositoryInput; pullRequestNumber: number; cursor?: string },
  ) {
    const item = { ...nameOf(repo), number: pullRequestNumber }
    // Reads one page of comments; the page info of the answer tells where the next call goes on.
    const comments = await github.ask(readPullRequestComments(item, { first: graphQLPageSize, cursor }))
    return toPage(required(comments, 'Could not fetch pull request comments'), toPullRequestComment)
  },
}
