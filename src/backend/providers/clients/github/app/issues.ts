/*
 * Reads issues one at a time or in batches and turns GitHub's nodes into the application's models.
 * A single read answers undefined for a missing item, while a batch answers one settled item per
 * coordinate, so one failure doesn't cost the others. The reads for etags skip the mapping and
 * hand out the nodes as they are.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import { toProviderReference } from '#common/providers/models/item-parts.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { readIssue, readItems, type GitHubItemCoordinate, type ItemsRead } from '../host/items.ts'
import { lookUpIn, type TypedVariables } from '../host/read.ts'
import { warn } from '../host/transport.ts'
import { dateOf } from '../model/check-runs.ts'
import { mapGitHubState, toGitHubIssueModel } from '../model/item-models.ts'
import type { GitHubPullRequestState, IssueEtagNode, IssueNode } from '../model/nodes.ts'
import { issueEtagFields, issueFields } from '../model/selections.ts'
import type { GitHubRequests } from './requesters.ts'
import { describeItem, mapSettled } from './settled-items.ts'

/**
 * An empty list is answered here, without a request.
 */
const readBatch = async <Node>(
  github: GitHubRequests,
  items: readonly GitHubItemCoordinate[],
  read: ItemsRead,
): Promise<SettledItem<Node>[]> => (items.length === 0 ? [] : github.findEach(readItems<Node>('Issue', items, read)))

/**
 * Only one of the two states is present, depending on `__typename`: an issue fills `state`, a pull
 * request fills `pullRequestState`.
 */
interface LinkedItemNode extends Pick<
  IssueNode,
  'id' | 'title' | 'url' | 'closed' | 'createdAt' | 'updatedAt' | 'closedAt'
> {
  __typename: 'Issue' | 'PullRequest'
  state?: GitHubPullRequestState
  pullRequestState?: GitHubPullRequestState
}

export const issueOperations = {
  /** Reads the issue or pull request to which a number in a text refers. */
  async getIssueOrPullRequest(github: GitHubRequests, { number, ...repository }: GitHubItemCoordinate) {
    const fields = 'id title url closed createdAt updatedAt closedAt'
    // The two `state` fields have different types, so one needs an alias.
    const selection = `__typename
      ... on Issue { ${fields} state }
      ... on PullRequest { ${fields} pullRequestState: state }`
    const variables: TypedVariables = { number: ['Int!', number] }
    const steps = ['issueOrPullRequest(number: $number)']
    const read = lookUpIn<LinkedItemNode>(repository, 'getIssueOrPullRequest', variables, steps, () => selection)
    const node = await github.find(read)
    if (!node) return undefined
    // `id` is the number from the text, and `nodeId` is GitHub's own identifier. A node with
    // neither state counts as open.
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
    // The record is a new object, so what is known about the read of `node` has to be carried over
    // to it.
    return carryReadProvenance(record, node)
  },

  async getIssue(
    github: GitHubRequests,
    item: GitHubItemCoordinate,
    options: { includeBody?: boolean } = {},
  ): Promise<Issue | undefined> {
    const node = await github.find(readIssue(item, () => issueFields(options)))
    // A missing issue passes through as undefined. The last argument marks the model as coming
    // from a read of one item, where the batch below passes `batch`.
    return node && toGitHubIssueModel(node, github.provider, 'point')
  },

  async getIssuesBatch(
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { includeBody?: boolean } = {},
  ): Promise<SettledItem<Issue>[]> {
    const batch = { operation: 'getIssuesBatch', what: 'issue batch', fields: () => issueFields(options) }
    // An issue that can't be mapped becomes a rejected item at its own position. The warning finds
    // the coordinate by that index, so results must stay in the order of `items`.
    return mapSettled(
      await readBatch<IssueNode>(github, items, batch),
      (node) => toGitHubIssueModel(node, github.provider, 'batch'),
      (error, index) =>
        warn(`failed to map issue; ${describeItem(items[index] as GitHubItemCoordinate)}, ex=${String(error)}`),
    )
  },

  // The caller's `etagIncludes` decide which fields are selected, for example `reactions`.
  getIssuesEtagFieldsBatch(
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    etagIncludes: readonly string[],
  ) {
    return readBatch<IssueEtagNode>(github, items, {
      operation: 'getIssuesEtagFieldsBatch',
      what: 'issue etag batch',
      fields: () => issueEtagFields(etagIncludes),
    })
  },
}
