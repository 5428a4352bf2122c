/** Reads the target of a write before anything is changed. */
import type { PullRequestWriteIdentity, WriteRepository } from '#common/providers/pull-request-writes.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type { GitHubPullRequestState, RepositoryPermission } from '../model/nodes.ts'
import { knownFields, knowsStacks, type Selection } from '../model/selections.ts'

/** Sends the queries of a write through one connection. */
export interface WriteGraphql {
  /**
   * Sends a query and answers its `data`. Fails with the HTTP error, or with the GraphQL errors and the partial data.
   */
  graphql: <Data>(query: string | Selection, variables: Record<string, unknown>) => Promise<Data>
}

export interface WriteContext extends WriteGraphql {
  /** Whether the connection still has the credential from which this context was built. */
  isSessionCurrent(): Promise<boolean>
}

export const writeRepositoryFields = 'id name owner { login } viewerPermission isArchived isLocked isDisabled'

/** The fields of the target's repository, by which a renamed one is noticed: it isn't the one that the person named. */
export const selectWriteRepository = (fields = '') =>
  `repository(owner: $owner, name: $repo, followRenames: false) { ${writeRepositoryFields} ${fields} }`

export interface WriteRepositoryNode {
  id: string
  name: string
  owner: { login: string }
  viewerPermission: RepositoryPermission | null
  isArchived: boolean
  isLocked: boolean
  isDisabled: boolean
}

export const isRequestedRepository = <Node extends WriteRepositoryNode>(
  node: Node | null,
  { owner, repo }: WriteRepository,
): node is Node => node !== null && namesEqual(node.owner.login, owner) && namesEqual(node.name, repo)

export const acceptsWrites = ({ isArchived, isLocked, isDisabled }: WriteRepositoryNode): boolean =>
  !isArchived && !isLocked && !isDisabled

export const pullRequestWriteFields =
  'id number url title body state closedAt mergedAt updatedAt headRefOid baseRefName repository { id name owner { login } }'

export interface WrittenPullRequestNode {
  id: string
  number: number
  url: string
  title: string
  body: string
  state: GitHubPullRequestState
  closedAt: string | null
  mergedAt: string | null
  updatedAt: string | null
  headRefOid: string
  baseRefName: string
  repository: { id: string; name: string; owner: { login: string } }
}

export interface PullRequestWriteTarget {
  repository: WriteRepositoryNode & {
    mergeCommitAllowed: boolean
    squashMergeAllowed: boolean
    rebaseMergeAllowed: boolean
    viewerDefaultMergeMethod: string
  }
  node: WrittenPullRequestNode & {
    __typename: string
    viewerCanUpdate: boolean
    viewerCanClose: boolean
    viewerCanReopen: boolean
    isDraft: boolean
    isInMergeQueue?: boolean
    isMergeQueueEnabled?: boolean
    stack?: { id: string } | null
    baseRef: { id: string } | null
  }
}

/** Reads the pull request; undefined unless it has that number in that repository. */
export async function readPullRequestWriteTarget(
  identity: PullRequestWriteIdentity,
  { graphql }: WriteGraphql,
): Promise<PullRequestWriteTarget | undefined> {
  const { owner, repo, expectedNodeId } = identity
  const { repository, node } = await graphql<{
    [Key in keyof PullRequestWriteTarget]: PullRequestWriteTarget[Key] | null
  }>(
    (abilities) => `query PullRequestWriteTarget($owner: String!, $repo: String!, $expectedNodeId: ID!) {
      ${selectWriteRepository('mergeCommitAllowed squashMergeAllowed rebaseMergeAllowed viewerDefaultMergeMethod')}
      node(id: $expectedNodeId) {
        __typename
        ... on PullRequest {
          ${pullRequestWriteFields} viewerCanUpdate viewerCanClose viewerCanReopen isDraft baseRef { id }
          ${knownFields(abilities, 'PullRequest', 'isInMergeQueue', 'isMergeQueueEnabled')}
          ${knowsStacks(abilities) ? 'stack { id }' : ''}
        }
      }
    }`,
    { owner, repo, expectedNodeId },
  )
  if (!isRequestedRepository(repository, identity) || node?.__typename !== 'PullRequest') return undefined
  return node.number === identity.number && node.repository.id === repository.id ? { repository, node } : undefined
}
