/** Finds out from a branch's pull requests whether deleting the branch would lose work. */
import { withTimeout } from '#common/async/cancellation.ts'
import type { BranchPullRequest } from '#common/git/branch-inventory.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { isSameCommit } from '#common/git/revisions.ts'
import { providerIdForHost } from '#common/providers/addresses/hosts.ts'
import type { ProviderPullRequest, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import { rowsOf } from '#backend/providers/data/backend/pull-request-snapshot.ts'
import { matchPullRequestsByBranch } from '#backend/providers/integrations/remote-scopes/branch-matching.ts'
import type { PullRequestFacts } from '#backend/repos/inventory/parts.ts'
import type { BranchReads } from '../lookups/branch-reads.ts'
import { baseRemotesOf } from './branch-match.ts'
import { readBranchCandidates, type BranchCandidates } from './branch-candidates.ts'
import { createCorrelationCache, type CorrelationParts } from './correlation-cache.ts'

/** How long to wait for a host. Without the facts a deletion is only more careful. */
const readBudgetMs = 10_000

/**
 * Keeps facts that were already added, so a guard can carry a pull request and still be marked as
 * incomplete.
 */
const withoutAnswer = (guard: WorktreeDeletionGuard) => ({ ...guard, pullRequestsUnknown: true as const })

const factsOf = ({ number, url, headSha }: ProviderPullRequest) => ({ number, url, headSha: headSha ?? null })

/**
 * Every method makes its own correlation cache, so repositories and remotes are looked up anew for
 * each call. The methods differ in how they fail: `withBranchPullRequests` turns a failed or late
 * read into a marker on the guards, while the other two let the error reach the caller.
 */
export function createDeletionGuardPrLookup(parts: CorrelationParts & { branchReads: BranchReads }): PullRequestFacts {
  const { git, provider, branchReads, logger } = parts

  /**
   * Whether a merged pull request contains everything in the worktree. That is so only when the merged head is the
   * worktree's head, or a later commit.
   */
  async function mergedCoversUnpushed({ worktreePath, headSha }: WorktreeDeletionGuard, mergedSha: string | undefined) {
    // The merged head may be abbreviated, but needs at least 7 hex digits. With a single digit,
    // the prefix test below would match about one in sixteen unrelated commits.
    if (!headSha || !mergedSha || !/^[\da-f]{7,64}$/i.test(mergedSha)) return false
    // The prefix test settles equal commits without asking git: a merged `abc1234` covers a head
    // that begins with `abc1234`. If git fails, for instance because it doesn't have the merged
    // commit, the work counts as not covered, which is the careful answer.
    return headSha.startsWith(mergedSha) || git.isAncestor(worktreePath, headSha, mergedSha).catch(() => false)
  }

  async function addFacts(guard: WorktreeDeletionGuard, { open, merged }: BranchCandidates) {
    // An open pull request at the worktree's own commit wins over an earlier one in the list. If
    // #12 has another head and #15 has this one, #15 is reported; if neither has it, #12 is.
    const openOne = open.find(({ pullRequest }) => isSameCommit(pullRequest.headSha, guard.headSha)) ?? open[0]
    const withOpen = { ...guard, ...(openOne && { openPullRequest: factsOf(openOne.pullRequest) }) }
    // Checks one after another and stops at the first that covers the worktree, so git isn't asked
    // about the rest. A merged pull request that lacks some of the commits is never reported, as
    // it would make unsaved work look merged.
    for (const { pullRequest, baseRemotes } of merged) {
      if (!(await mergedCoversUnpushed(guard, pullRequest.headSha))) continue
      const baseBranch = pullRequest.baseBranch ?? null
      return { ...withOpen, mergedPullRequest: { ...factsOf(pullRequest), baseBranch, baseRemotes } }
    }
    return withOpen
  }

  const warn = (guards: readonly WorktreeDeletionGuard[], error: unknown) =>
    logger.warn('branch pull request lookup failed', { worktreeIds: guards.map(({ worktreeId }) => worktreeId), error })

  async function withBranchPullRequestsBatch(guards: WorktreeDeletionGuard[]): Promise<WorktreeDeletionGuard[]> {
    // Guards without a branch aren't looked up. They find no entry in `byGuard` below and come
    // back unchanged.
    const onBranch = guards.filter(({ branch }) => branch)
    const results = await readBranchCandidates(createCorrelationCache(parts), branchReads, onBranch)
    // The results come in the order of `onBranch`, not of `guards`. Keying by the guard object
    // keeps the two apart when some guards have been left out.
    const byGuard = new Map(onBranch.map((guard, index) => [guard, results[index]!]))
    // A lookup can fail as a whole or for some of its hosts. Either way the guard yields one entry
    // with the first error; a result without candidates yields none.
    const failures = [...byGuard].flatMap(([guard, result]) => {
      const [error] =
        result.status === 'rejected' ? [result.reason] : (result.value?.failures.map((one) => one.error) ?? [])
      return error ? [{ guard, error }] : []
    })
    const failed = failures.map(({ guard }) => guard)
    if (failures[0]) warn(failed, failures[0].error)
    return Promise.all(
      guards.map(async (guard) => {
        const result = byGuard.get(guard)
        const found = result?.status === 'fulfilled' && result.value
        // The worktree may have changed to another branch since the guard was made. Facts about
        // that other branch must not be attached, so the guard then stays as it was.
        const known = found && found.checkout.checkout.branch === guard.branch ? await addFacts(guard, found) : guard
        // The marker goes on top of what was found. If one host answered with #7 and another
        // failed, the guard has #7 and `pullRequestsUnknown`.
        return failed.includes(guard) || (found && found.isHidden) ? withoutAnswer(known) : known
      }),
    )
  }

  return {
    withBranchPullRequests: (guards) =>
      withTimeout(withBranchPullRequestsBatch(guards), readBudgetMs).catch((error: unknown) => {
        // Reached when time runs out or the batch itself throws. Partial results are dropped, and
        // every guard is marked, also those without a branch.
        warn(guards, error)
        return guards.map(withoutAnswer)
      }),

    async isMergeTarget(repoId, branch) {
      const cache = createCorrelationCache(parts)
      const repoPath = cache.repoPathOf(repoId)
      const providers = await cache.providers()
      if (!repoPath || !providers.some(({ connected }) => connected)) return false
      const [remotes, { canonical }, open] = await withTimeout(
        Promise.all([cache.remotes(repoPath), cache.identities(repoPath), cache.completePullRequests()]),
        readBudgetMs,
      )
      // The name alone isn't enough: `main` is a base branch in many repositories, so the base
      // must also belong to one of this repository's remotes.
      const isTarget = rowsOf(open).some(
        (row) => row.pullRequest.baseBranch === branch && baseRemotesOf(row, { remotes, canonical }).length > 0,
      )
      // A list that misses single ones, as without an organization's single sign-on, may never get better.
      const hasFailed = remotes.some(({ host }) =>
        open.failedProviderIds?.some((id) => id === providerIdForHost(host, providers)),
      )
      // One match proves the answer, whatever else failed. "No" needs the lists of the providers
      // behind this repository's remotes; a failure of an unrelated provider doesn't matter.
      if (!isTarget && hasFailed) throw new Error('The open pull requests could not be read.')
      return isTarget
    },

    /**
     * The pull requests of all branches. They come from the person's own lists, because a repository may have thousands
     * of branches.
     */
    async listBranchPullRequests(repoId) {
      const byBranch = new Map<string, BranchPullRequest>()
      const cache = createCorrelationCache(parts)
      const repoPath = cache.repoPathOf(repoId)
      const connected = (await cache.providers()).filter((one) => one.connected)
      if (!repoPath || connected.length === 0) return byBranch
      const remotes = await cache.remotes(repoPath)
      // Without a connected provider for any remote nothing could match, so the long lists aren't
      // requested.
      if (!remotes.some(({ host }) => connected.some(({ id }) => id === providerIdForHost(host, connected))))
        return byBranch
      const [{ canonical }, ...lists] = await withTimeout(
        Promise.all([
          cache.identities(repoPath),
          cache.completePullRequests(),
          provider.listAllClosedPullRequestsComplete(),
        ]),
        readBudgetMs,
      )
      // Forks often reuse names such as `main`. A fork's pull request counts only if a remote has
      // the fork's owner, compared without case; otherwise a stranger's branch would be taken for
      // the local one.
      const hasOwnHead = ({ pullRequest: { headRepo } }: ProviderPullRequestRow) =>
        !headRepo?.isFork || remotes.some(({ owner }) => owner?.toLowerCase() === headRepo.owner.toLowerCase())
      const rows = lists.flatMap(rowsOf).filter(hasOwnHead)
      for (const [branch, ofBranch] of Map.groupBy(rows, ({ pullRequest }) => pullRequest.headBranch)) {
        const found = matchPullRequestsByBranch(ofBranch, branch, remotes, canonical).matches[0]?.pullRequest
        // Rows without a head branch form a group of their own, which is skipped here.
        if (branch && found)
          byBranch.set(branch, { number: found.number, url: found.url, state: pullRequestStatus(found) })
      }
      return byBranch
    },
  }
}
