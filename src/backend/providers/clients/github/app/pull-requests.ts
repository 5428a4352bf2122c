import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { readCheckContexts, selectCheckContexts, type CheckContextRead } from '../checks/check-contexts.ts'
import { isCommitId } from '../model/github-service.ts'
import { isErrorAt } from '../model/graphql-errors.ts'
import { toGitHubPullRequestModel } from '../model/item-models.ts'
import {
  nodesOf,
  type Connection,
  type GitHubPullRequestState,
  type PullRequestEtagNode,
  type PullRequestNode,
} from '../model/nodes.ts'
import {
  pullRequestEtagSelection,
  pullRequestFieldGroups,
  pullRequestFields,
  type PullRequestFeatures,
  type PullRequestFieldGroup,
} from '../model/selections.ts'
import {
  declareVariables,
  itemVariables,
  mapSettled,
  selectItem,
  settleAliases,
  valueOrThrow,
  type GitHubItemCoordinate,
} from './aliases.ts'
import type { GitHubRequests, Variables } from './requesters.ts'

interface BatchRead {
  operation: string
  label: string
  select: typeof pullRequestFields
  groups: readonly PullRequestFieldGroup[]
  mergeQueue: boolean | undefined
  checks: CheckContextRead | undefined
}

async function readBatch<Node extends PullRequestEtagNode>(
  github: GitHubRequests,
  items: readonly GitHubItemCoordinate[],
  { operation, label, select, groups, mergeQueue, checks }: BatchRead,
): Promise<SettledItem<Node>[]> {
  if (items.length === 0) return []
  const { declarations, variables } = declareVariables(items.map(itemVariables))
  const shared = { groups, mergeQueue: mergeQueue && github.isCloud }
  // The checks stand outside the fragment: whether one is required is asked with each pull request's own number.
  const checksAt = (i: number) =>
    checks ? `commits(last: 1) { nodes { commit { id statusCheckRollup { ${selectCheckContexts(checks, i)} } } } }` : ''
  const answer = await github.pullRequestGraphql<Record<string, { pullRequest: Node | null } | null>>(
    (features) => `query ${operation}(${declarations}) {
      ${items.map((_, i) => `p${i}: ${selectItem('pullRequest', i, `...fields ${checksAt(i)}`)}`).join('\n')}
    }
    fragment fields on PullRequest { ${select(shared, features)} }`,
    variables,
  )
  if (!answer.data) throw new Error(`GitHub returned no data for the ${label}`)
  const settled = settleAliases(
    github,
    answer,
    items.map((_, i) => `p${i}`),
    ({ pullRequest }) => pullRequest,
  )
  if (!checks) return settled

  const nodes = settled.map((item) => (item.status === 'fulfilled' ? item.value : undefined))
  const errorsOf = (i: number) => answer.errors?.filter((error) => isErrorAt(error, `p${i}`)) ?? []
  const checkRuns = await readCheckContexts(github, nodes, checks, errorsOf)
  return mapSettled(settled, (node, i) => ({ ...node, checkRuns: checkRuns[i] }))
}

type Associated = { associatedPullRequests?: Connection<PullRequestNode> | null } | null

/** Ten candidates are read to choose one, so without their reviews and checks. */
function selectAssociated(github: GitHubRequests, features: PullRequestFeatures, filter: string, mergeQueue = true) {
  const fields = pullRequestFields({ groups: ['body'], mergeQueue: mergeQueue && github.isCloud }, features)
  return `associatedPullRequests(${filter}, orderBy: { field: UPDATED_AT, direction: DESC }) { nodes { ${fields} } }`
}

/** Pull requests into somebody else's fork don't count. The owner's come first, then the best state, then the latest. */
function choose(
  github: GitHubRequests,
  found: Associated | undefined,
  owner: string,
  bestState: GitHubPullRequestState,
) {
  const isOwners = ({ repository }: PullRequestNode) => namesEqual(repository.owner.login, owner)
  const [best] = nodesOf(found?.associatedPullRequests)
    .filter((node) => !node.repository.isFork || isOwners(node))
    .sort(
      (a, b) =>
        Number(isOwners(b)) - Number(isOwners(a)) ||
        Number(b.state === bestState) - Number(a.state === bestState) ||
        Date.parse(b.updatedAt) - Date.parse(a.updatedAt),
    )
  return best && toGitHubPullRequestModel(best, github.provider, 'point')
}

/** Reads one field of a repository. Nothing when the repository or the field's item doesn't exist. */
async function readOfRepository<Item>(
  github: GitHubRequests,
  build: (features: PullRequestFeatures) => string,
  variables: Variables,
): Promise<Item | undefined> {
  const read = github.pullRequestGraphql<{ repository: Record<string, Item | null> | null }>(build, variables)
  const answer = await orWhenNotFound(read, {})
  return valueOrThrow(settleAliases(github, answer, ['repository'], (repository) => Object.values(repository)[0])[0])
}

export const pullRequestOperations = {
  async getPullRequest(github: GitHubRequests, { owner, repo, number }: GitHubItemCoordinate) {
    const selection = { groups: pullRequestFieldGroups, mergeQueue: github.isCloud }
    const node = await readOfRepository<PullRequestNode>(
      github,
      (features) => `query getPullRequest($owner: String!, $repo: String!, $number: Int!) {
        repository(name: $repo, owner: $owner) { pullRequest(number: $number) { ${pullRequestFields(selection, features)} } }
      }`,
      { owner, repo, number },
    )
    return node && toGitHubPullRequestModel(node, github.provider, 'point')
  },

  async getPullRequestForBranch(
    github: GitHubRequests,
    { owner, repo, branch }: { owner: string; repo: string; branch: string },
    include?: readonly GitHubPullRequestState[],
  ) {
    const ref = await readOfRepository<Associated>(
      github,
      (features) => `query getPullRequestForBranch(
        $owner: String!, $repo: String!, $branch: String!, $limit: Int!, $include: [PullRequestState!]
      ) {
        repository(name: $repo, owner: $owner) {
          ref(qualifiedName: $branch) { ${selectAssociated(github, features, 'first: $limit, states: $include')} }
        }
      }`,
      { owner, repo, branch: `refs/heads/${branch}`, limit: 10, include },
    )
    return choose(github, ref, owner, 'OPEN')
  },

  async getPullRequestForCommit(github: GitHubRequests, owner: string, repo: string, rev: string) {
    if (!isCommitId(rev)) return undefined
    const commit = await readOfRepository<Associated>(
      github,
      (features) => `query getPullRequestForCommit($owner: String!, $repo: String!, $rev: GitObjectID!) {
        repository(name: $repo, owner: $owner) {
          object(oid: $rev) { ... on Commit { ${selectAssociated(github, features, 'first: 10')} } }
        }
      }`,
      { owner, repo, rev },
    )
    return choose(github, commit, owner, 'MERGED')
  },

  /** One settled item per sha, in order. */
  async getPullRequestsForCommits(
    github: GitHubRequests,
    { owner, repo }: { owner: string; repo: string },
    shas: readonly string[],
    { mergeQueue = false }: { mergeQueue?: boolean } = {},
  ): Promise<SettledItem<PullRequest>[]> {
    // One malformed id would fail the whole request.
    const asked = shas.flatMap((sha, i) => (isCommitId(sha) ? { sha, alias: `c${i}` } : []))
    if (asked.length === 0) return shas.map(() => ({ status: 'fulfilled', value: undefined }))
    const { declarations, variables } = declareVariables(
      asked.map(({ sha, alias }) => ({ [alias]: ['GitObjectID!', sha] })),
    )
    const select = (alias: string) =>
      `${alias}: repository(owner: $owner, name: $repo) { object(oid: $${alias}) { ...fields } }`
    const answer = await github.pullRequestGraphql<Record<string, { object: Associated } | null>>(
      (features) => `query getPullRequestsForCommits($owner: String!, $repo: String!, ${declarations}) {
        ${asked.map(({ alias }) => select(alias)).join('\n')}
      }
      fragment fields on Commit { ${selectAssociated(github, features, 'first: 10', mergeQueue)} }`,
      { owner, repo, ...variables },
    )
    if (!answer.data) throw new Error('GitHub returned no data for the pull requests of commits')
    const commits = settleAliases(
      github,
      answer,
      shas.map((_, i) => `c${i}`),
      ({ object }) => object,
    )
    return mapSettled(commits, (commit) => choose(github, commit, owner, 'MERGED'))
  },

  getPullRequestsBatch: (
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { mergeQueue?: boolean; checkRuns?: boolean; checkRunsRequired?: boolean } = {},
  ) =>
    readBatch<PullRequestNode>(github, items, {
      operation: 'getPullRequestsBatch',
      label: 'pull request batch',
      select: pullRequestFields,
      groups: pullRequestFieldGroups,
      mergeQueue: options.mergeQueue,
      checks: options.checkRuns ? { kind: 'full', readsRequired: options.checkRunsRequired } : undefined,
    }),

  getPullRequestsEtagFieldsBatch: (
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { etagIncludes?: readonly PullRequestFieldGroup[]; mergeQueue?: boolean; checkRuns?: boolean } = {},
  ) =>
    readBatch<PullRequestEtagNode>(github, items, {
      operation: 'getPullRequestsEtagFieldsBatch',
      label: 'pull request etag batch',
      select: pullRequestEtagSelection,
      groups: options.etagIncludes ?? [],
      mergeQueue: options.mergeQueue,
      checks: options.checkRuns ? { kind: 'etag' } : undefined,
    }),

  /** Unlike the ref's own pull requests, these are found also after the branch was deleted. */
  async getPullRequestNumbersForBranch(
    github: GitHubRequests,
    { owner, repo, branch, headOwner = owner }: { owner: string; repo: string; branch: string; headOwner?: string },
    limit: number,
  ): Promise<{ numbers: number[]; truncated: boolean }> {
    const filter = { head: `${headOwner}:${branch}`, state: 'all', sort: 'updated', direction: 'desc' }
    const { data } = await github.request<{ number: number }[]>(
      'GET /repos/{owner}/{repo}/pulls',
      { owner, repo, ...filter, per_page: limit + 1 },
      { deferFailure: true },
    )
    if (!Array.isArray(data)) throw new Error('GitHub returned no data for the pull requests by head')
    return { numbers: data.slice(0, limit).map(({ number }) => number), truncated: data.length > limit }
  },
}
