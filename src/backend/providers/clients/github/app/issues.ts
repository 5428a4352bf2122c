import type { Issue } from '#common/providers/models/issue.ts'
import { toProviderReference } from '#common/providers/models/item-parts.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { dateOf } from '../model/check-runs.ts'
import { mapGitHubState, toGitHubIssueModel } from '../model/item-models.ts'
import type { GitHubPullRequestState, IssueEtagNode, IssueNode } from '../model/nodes.ts'
import { issueEtagFields, issueFields } from '../model/selections.ts'
import {
  declareVariables,
  describeItem,
  itemVariables,
  mapSettled,
  selectItem,
  settleAliases,
  valueOrThrow,
  type GitHubItemCoordinate,
} from './aliases.ts'
import { warn, type GitHubRequests } from './requesters.ts'

async function readBatch<Node>(
  github: GitHubRequests,
  items: readonly GitHubItemCoordinate[],
  { operation, label, fields }: { operation: string; label: string; fields: string },
): Promise<SettledItem<Node>[]> {
  if (items.length === 0) return []
  const { declarations, variables } = declareVariables(items.map(itemVariables))
  const answer = await github.aliasedGraphql<Record<string, { issue: Node | null } | null>>(
    `query ${operation}(${declarations}) {
      ${items.map((_, i) => `i${i}: ${selectItem('issue', i, '...fields')}`).join('\n')}
    }
    fragment fields on Issue { ${fields} }`,
    variables,
  )
  if (!answer.data) throw new Error(`GitHub returned no data for the ${label}`)
  return settleAliases(
    github,
    answer,
    items.map((_, i) => `i${i}`),
    ({ issue }) => issue,
  )
}

interface LinkedItemNode extends Pick<
  IssueNode,
  'id' | 'title' | 'url' | 'closed' | 'createdAt' | 'updatedAt' | 'closedAt'
> {
  __typename: 'Issue' | 'PullRequest'
  state?: GitHubPullRequestState
  pullRequestState?: GitHubPullRequestState
}

export const issueOperations = {
  /** What a number in a text refers to. */
  async getIssueOrPullRequest(github: GitHubRequests, { owner, repo, number }: GitHubItemCoordinate) {
    const fields = 'id title url closed createdAt updatedAt closedAt'
    // The two `state` fields have different types, so one needs an alias.
    const read = github.graphql<{ repository: { issueOrPullRequest: LinkedItemNode | null } | null }>(
      `query getIssueOrPullRequest($owner: String!, $repo: String!, $number: Int!) {
        repository(name: $repo, owner: $owner) {
          issueOrPullRequest(number: $number) {
            __typename
            ... on Issue { ${fields} state }
            ... on PullRequest { ${fields} pullRequestState: state }
          }
        }
      }`,
      { owner, repo, number },
    )
    const node = (await orWhenNotFound(read, undefined))?.repository?.issueOrPullRequest
    if (!node) return undefined
    const record = {
      provider: toProviderReference(github.provider),
      type: node.__typename === 'PullRequest' ? ('pullrequest' as const) : ('issue' as const),
      id: String(number),
      nodeId: node.id,
      createdDate: new Date(node.createdAt),
      updatedDate: new Date(node.updatedAt),
      title: node.title,
      closed: node.closed,
      closedDate: dateOf(node.closedAt),
      url: node.url,
      state: mapGitHubState(node.state ?? node.pullRequestState ?? 'OPEN'),
    }
    return carryReadProvenance(record, node)
  },

  async getIssue(
    github: GitHubRequests,
    { owner, repo, number }: GitHubItemCoordinate,
    options: { includeBody?: boolean } = {},
  ) {
    const read = github.aliasedGraphql<{ repository: { issue: IssueNode | null } | null }>(
      `query getIssue($owner: String!, $repo: String!, $number: Int!) {
        repository(name: $repo, owner: $owner) { issue(number: $number) { ${issueFields(options)} } }
      }`,
      { owner, repo, number },
    )
    const node = valueOrThrow(
      settleAliases(github, await orWhenNotFound(read, {}), ['repository'], ({ issue }) => issue)[0],
    )
    return node && toGitHubIssueModel(node, github.provider, 'point')
  },

  async getIssuesBatch(
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { includeBody?: boolean } = {},
  ): Promise<SettledItem<Issue>[]> {
    const batch = { operation: 'getIssuesBatch', label: 'issue batch', fields: issueFields(options) }
    return mapSettled(
      await readBatch<IssueNode>(github, items, batch),
      (node) => toGitHubIssueModel(node, github.provider, 'batch'),
      (error, index) =>
        warn(`failed to map issue; ${describeItem(items[index] as GitHubItemCoordinate)}, ex=${String(error)}`),
    )
  },

  getIssuesEtagFieldsBatch(
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    etagIncludes: readonly string[],
  ) {
    const fields = issueEtagFields(etagIncludes)
    return readBatch<IssueEtagNode>(github, items, {
      operation: 'getIssuesEtagFieldsBatch',
      label: 'issue etag batch',
      fields,
    })
  },
}
