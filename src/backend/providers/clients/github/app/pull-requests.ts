/*
 * Reads GitHub pull requests by number, branch, commit or batch. Where a branch or commit leads to
 * several, `choose` ranks them and gives one model, or undefined if none qualifies. The two batch
 * reads share `readBatch`, which reads the items first and then, if checks are wanted, uses those
 * raw answers to read the check contexts; it gives settled nodes, not models. Batch answers are
 * matched to their inputs by position, so no step may drop or reorder an entry.
 */
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { readCheckContexts, selectCheckContexts, type CheckContextRead } from '../checks/check-contexts.ts'
import {
  readItems,
  readPullRequest,
  readPullRequestsOfBranch,
  readPullRequestsOfCommit,
  readPullRequestsOfCommits,
  type GitHubItemCoordinate,
} from '../host/items.ts'
import { neverAsked, type RepositoryName } from '../host/read.ts'
import { isCommitId } from '../model/github-service.ts'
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
  type PullRequestFieldGroup,
  type PullRequestSelection,
} from '../model/selections.ts'
import type { GitHubRequests } from './requesters.ts'
import { mapSettled } from './settled-items.ts'

/**
 * What the two batch reads differ in. `groups` and `mergeQueue` come from `PullRequestSelection`
 * and are handed to `select` together, so a replacement for `select` has to accept the same
 * arguments as `pullRequestFields`.
 */
interface BatchRead extends PullRequestSelection {
  operation: string
  what: string
  select: typeof pullRequestFields
  /**
   * Undefined leaves the checks out of the query and skips the second read.
   */
  checks: CheckContextRead | undefined
}

async function readBatch<Node extends PullRequestEtagNode>(
  github: GitHubRequests,
  items: readonly GitHubItemCoordinate[],
  { operation, what, select, checks, ...selection }: BatchRead,
): Promise<SettledItem<Node>[]> {
  // No items, no request: the answer is empty without asking GitHub.
  if (items.length === 0) return []
  // The checks stand outside the fragment: whether one is required is asked with each pull request's own number.
  const fieldsAt = (i: number) =>
    checks ? `commits(last: 1) { nodes { commit { id statusCheckRollup { ${selectCheckContexts(checks, i)} } } } }` : ''
  // `fields` is common to the items, while `fieldsAt` adds to the one at index `i`. With no checks
  // it adds an empty string, so the query stays as it was.
  const found = await github.ask(
    readItems<Node>('PullRequest', items, {
      operation,
      what,
      fields: (abilities) => select(selection, abilities),
      fieldsAt,
    }),
  )
  const settled = found.map((item) => github.settle(item))
  if (!checks) return settled
  // Takes the unsettled answers in `found`, not `settled`. Its result is used by index, so
  // `checkRuns[2]` must belong to `items[2]`, also when an item before it has failed.
  const checkRuns = await readCheckContexts(github, found, checks)
  return mapSettled(settled, (node, i) => ({ ...node, checkRuns: checkRuns[i] }))
}

/**
 * Chooses the pull request of a branch. Those into somebody else's fork don't count. The owner's come first, then the
 * best state, then the latest.
 */
function choose(
  github: GitHubRequests,
  found: Connection<PullRequestNode> | undefined,
  owner: string,
  bestState: GitHubPullRequestState,
) {
  // The owner's own repository counts even if it is a fork itself; the filter below drops other
  // forks only.
  const isOwners = ({ repository }: PullRequestNode) => namesEqual(repository.owner.login, owner)
  // Each rule decides only where the ones before it tie, as a difference of 0 falls through `||`.
  // With 'OPEN' as the best state, a closed pull request in the owner's repository still beats an
  // open one elsewhere (1 - 0 settles it), and of two open ones of the owner the later update
  // wins. An empty list leaves `best` undefined.
  const [best] = nodesOf(found)
    .filter((node) => !node.repository.isFork || isOwners(node))
    .sort(
      (a, b) =>
        Number(isOwners(b)) - Number(isOwners(a)) ||
        Number(b.state === bestState) - Number(a.state === bestState) ||
        Date.parse(b.updatedAt) - Date.parse(a.updatedAt),
    )
  return best && toGitHubPullRequestModel(best, github.provider, 'point')
}

export const pullRequestOperations = {
  async getPullRequest(github: GitHubRequests, item: GitHubItemCoordinate): Promise<PullRequest | undefined> {
    // A single read asks for every field group and the merge queue; the batch reads leave the
    // latter to their options.
    const selection = { groups: pullRequestFieldGroups, mergeQueue: true }
    const node = await github.find(readPullRequest(item, (abilities) => pullRequestFields(selection, abilities)))
    return node && toGitHubPullRequestModel(node, github.provider, 'point')
  },

  getPullRequestForBranch: async (
    github: GitHubRequests,
    branch: RepositoryName & { branch: string },
    include?: readonly GitHubPullRequestState[],
  ) => choose(github, await github.find(readPullRequestsOfBranch(branch, include)), branch.owner, 'OPEN'),

  async getPullRequestForCommit(github: GitHubRequests, owner: string, repo: string, rev: string) {
    // Anything but a commit id, such as a branch name, ends here without a request.
    if (!isCommitId(rev)) return undefined
    return choose(github, await github.find(readPullRequestsOfCommit({ owner, repo }, rev)), owner, 'MERGED')
  },

  /** Answers one settled item per sha, in the same order. */
  async getPullRequestsForCommits(
    github: GitHubRequests,
    repository: RepositoryName,
    shas: readonly string[],
    { mergeQueue = false }: { mergeQueue?: boolean } = {},
  ): Promise<SettledItem<PullRequest>[]> {
    // One malformed id would fail the whole request.
    const asked = shas.filter(isCommitId)
    // `asked` may be empty although `shas` isn't; then nothing is sent.
    const found = asked.length > 0 ? await github.ask(readPullRequestsOfCommits(repository, asked, mergeQueue)) : []
    // `found` has answers for the well-formed ids only, so each of those takes the next one off
    // the front and a malformed id takes none. For [A, 'x', B] the answers are [a, b] and the
    // result is a, `neverAsked`, b. Testing the id before `shift()` matters: shifting for 'x'
    // would give it B's answer. A repeated id stays in `asked` and uses up an answer of its own.
    const commits = shas.map((sha) => github.settle((isCommitId(sha) && found.shift()) || neverAsked))
    return mapSettled(commits, (commit) => choose(github, commit, repository.owner, 'MERGED'))
  },

  // `checkRunsRequired` has an effect only together with `checkRuns`.
  getPullRequestsBatch: (
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { mergeQueue?: boolean; checkRuns?: boolean; checkRunsRequired?: boolean } = {},
  ) =>
    readBatch<PullRequestNode>(github, items, {
      operation: 'getPullRequestsBatch',
      what: 'pull request batch',
      select: pullRequestFields,
      groups: pullRequestFieldGroups,
      mergeQueue: options.mergeQueue,
      checks: options.checkRuns ? { kind: 'full', readsRequired: options.checkRunsRequired } : undefined,
    }),

  // Without `etagIncludes` no optional field group is asked for.
  getPullRequestsEtagFieldsBatch: (
    github: GitHubRequests,
    items: readonly GitHubItemCoordinate[],
    options: { etagIncludes?: readonly PullRequestFieldGroup[]; mergeQueue?: boolean; checkRuns?: boolean } = {},
  ) =>
    readBatch<PullRequestEtagNode>(github, items, {
      operation: 'getPullRequestsEtagFieldsBatch',
      what: 'pull request etag batch',
      select: pullRequestEtagSelection,
      groups: options.etagIncludes ?? [],
      mergeQueue: options.mergeQueue,
      checks: options.checkRuns ? { kind: 'etag' } : undefined,
    }),

  /**
   * The numbers of a branch's pull requests. Unlike those that the ref itself lists, they are found also after the
   * branch was deleted.
   */
  async getPullRequestNumbersForBranch(
    github: GitHubRequests,
    { owner, repo, branch, headOwner = owner }: { owner: string; repo: string; branch: string; headOwner?: string },
    limit: number,
  ): Promise<{ numbers: number[]; truncated: boolean }> {
    // `head` names the owner of the branch's repository, which for a pull request from a fork
    // isn't `owner`. State 'all' brings closed and merged ones too, the last updated first, so a
    // cut list keeps the most recent.
    const filter = { head: `${headOwner}:${branch}`, state: 'all', sort: 'updated', direction: 'desc' } as const
    // Asks for one more than wanted to learn whether there are more. With a limit of 10 it asks
    // for 11: eleven answers give ten numbers and `truncated`, ten answers give ten numbers and no
    // truncation.
    const { body } = await github.rest(
      'GET /repos/{owner}/{repo}/pulls',
      { owner, repo, ...filter, per_page: limit + 1 },
      { deferFailure: true },
    )
    // Fails rather than answering with an empty list, which would read as a branch without pull
    // requests.
    if (!Array.isArray(body)) throw new Error('GitHub returned no data for the pull requests by head')
    return { numbers: body.slice(0, limit).map(({ number }) => number), truncated: body.length > limit }
  },
}
