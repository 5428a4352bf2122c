/*
 * Works out which pull requests and issues belong to a worktree, from its branch and from the
 * links of its task. `resolve` first reads tasks and branch candidates for the whole batch, then
 * handles pull requests and issues of each worktree side by side. Pull requests found both ways
 * are joined by address and checked against the commit in the worktree. That check has side
 * effects: it can scope task links to the repository, start a fetch in the background and feed the
 * merge target detection. The order of the requests must be kept throughout, because tasks and
 * branches are found again by index.
 */
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import {
  mergeReadCoverage,
  normalizeReadCoverage,
  type ReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type {
  CorrelatedIssue,
  CorrelatedPullRequest,
  WorktreeCorrelationRequest,
  WorktreeCorrelations,
} from '#common/tasks/correlations.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import { withHostPatience, type HostReads } from '../lookups/host-patience.ts'
import { readBranchCandidates, type BranchCandidates } from './branch-candidates.ts'
import { planBranchIssues, resolveBranchIssues } from './branch-issues.ts'
import { candidateOfRow, checkoutFitsPullRequest, proveCheckoutHead, type Checkout } from './checkouts.ts'
import { createCorrelationCache, type CorrelationContext, type CorrelationParts } from './correlation-cache.ts'
import { issueKey } from './link-assembly.ts'
import { createMergeTargetDetector } from './merge-target.ts'
import { createLinkCorrelation } from './task-link-correlator.ts'

export interface WorktreeCorrelator {
  /**
   * Finds the items that belong to worktrees. Answers one result for each request, in their order, or null for a
   * worktree that doesn't exist. Doesn't wait for a slow host when others have answered.
   */
  resolveWorktreeCorrelationsBatch(
    requests: readonly WorktreeCorrelationRequest[],
  ): Promise<PromiseSettledResult<WorktreeCorrelations | null>[]>
  getWorktreeCorrelations(repoId: string, worktreeId: string, taskId?: string): Promise<WorktreeCorrelations | null>
}

const isLive = ({ bindingState }: { bindingState: string }) => bindingState === 'live'

/**
 * A pull request from a link and the same one from a branch lookup must get the same key, or the
 * worktree would list it twice.
 */
const keyOf = ({ entry }: Pick<CorrelatedPullRequest, 'entry'>) => linkUrlKey(entry.pullRequest.url, 'pr')

/**
 * Answers undefined unless a fetch failed, so that callers can leave the field out of their
 * result.
 */
function completenessOf(ofLinks: ReadCoverage | undefined, failed: ProviderId[]): ReadCoverage | undefined {
  const coverage = mergeReadCoverage([ofLinks ?? {}, normalizeReadCoverage({ incompleteProviderIds: failed })])
  return coverage.fetchFailed ? coverage : undefined
}

/** Joins what the hosts know about a worktree's branch with the links of its task. */
export function createWorktreeCorrelator(parts: CorrelationParts & HostReads): WorktreeCorrelator {
  const { db, git, events, logger } = parts
  const detectMergeTarget = createMergeTargetDetector(git)
  /** The merged heads for which the remotes were fetched already. */
  const fetchedFor = new Set<string>()

  async function fetchFor(headSha: string, { path }: Checkout): Promise<void> {
    if (fetchedFor.has(headSha)) return
    // Noted before the fetch starts, so that worktrees handled at the same time don't fetch twice
    // for one commit. It stays noted after a failure, so a remote that can't be reached isn't
    // tried at every correlation.
    fetchedFor.add(headSha)
    try {
      await git.fetch(path, 'unattended')
      // The answer that led to this fetch has probably been given already. The event tells
      // listeners that a new one may differ.
      events.emit('provider-correlations-changed', {})
    } catch (err) {
      logger.info('the target of a merged branch could not be fetched', { path, err })
    }
  }

  /**
   * Adds the worktree to a pull request. Answers none for a pull request of an earlier branch with the same name,
   * unless the task is linked to it.
   */
  async function withCheckout(found: CorrelatedPullRequest, checkout: Checkout): Promise<CorrelatedPullRequest[]> {
    const candidate = candidateOfRow(found.entry)
    // Without a match by branch or a fitting checkout there is nothing to prove. The linked pull
    // request is kept without a checkout, and git isn't asked.
    if (!found.branchMatched && !checkoutFitsPullRequest(checkout, candidate)) return [found]
    // An error in git proves nothing either way, so it must not count as `refuted` and remove the
    // pull request.
    const proof = await proveCheckoutHead(git, candidate, checkout, { mayRefute: true }).catch(() => 'unknown')
    if (proof === 'holds') return [{ ...found, checkout: checkout.checkout }]
    // Not awaited, so the result doesn't wait for the network. `fetchFor` logs a failed fetch
    // itself.
    if (proof === 'unfetched') void fetchFor(candidate.headSha!, checkout)
    // Only a find by branch name alone is dropped. One that a task links to stays, because the
    // link holds whatever the worktree contains.
    return proof === 'refuted' && found.source === 'branch-match' ? [] : [found]
  }

  async function joinPullRequests(linked: CorrelatedPullRequest[], branch: BranchCandidates | undefined) {
    if (!branch) return linked
    const joined = new Map(linked.map((found) => [keyOf(found), found]))
    for (const { providerId, pullRequest } of [...branch.open, ...branch.merged]) {
      const entry = { providerId, pullRequest }
      // A linked pull request keeps its source and link addresses and only gains `branchMatched`.
      // So `branch-match` as a source means that no link led to it, which `withCheckout` relies on
      // when it drops refuted ones.
      const known = joined.get(keyOf({ entry })) ?? { source: 'branch-match', entry, linkUrls: [] }
      joined.set(keyOf({ entry }), { ...known, branchMatched: true })
    }
    return (await Promise.all([...joined.values()].map((found) => withCheckout(found, branch.checkout)))).flat()
  }

  // Ties task links to the repository once a worktree in it is shown to have the pull request's
  // head. Pull requests that only the branch led to have no link addresses and change nothing.
  function scopeLinks(taskId: string, repoId: string, held: readonly CorrelatedPullRequest[]): void {
    const urls = held.flatMap(({ linkUrls }) => linkUrls)
    if (urls.length === 0) return
    try {
      const unscoped = db
        .listTaskLinks(taskId)
        .filter(({ link, scopeRepoId }) => !scopeRepoId && urls.includes(link.url))
      // Keeps the links that the database reports as changed. If none changed, no event is sent,
      // so listeners don't reload for nothing.
      const scoped = unscoped.filter(({ id }) => db.scopeTaskLinkToRepo(id, repoId))
      if (scoped.length > 0) events.emit('task-resources-changed', { taskId })
    } catch (error) {
      // Scoping is a by-product, so its failure is logged and the correlations are still returned.
      logger.warn('failed to scope a task link to its repository', { taskId, repoId, error })
    }
  }

  async function resolve(requests: readonly WorktreeCorrelationRequest[], batchParts: CorrelationParts & HostReads) {
    const cache = createCorrelationCache(batchParts)
    const { reads, correlatePullRequests, correlateIssues } = createLinkCorrelation(batchParts, cache)
    const places = requests.map(({ repoId, worktreeId, taskId }) => ({ repoId, worktreeId, ...(taskId && { taskId }) }))
    const tasks = db.getTaskForEachWorktree(places)
    // Read once for the whole batch, before the worktrees are handled separately, so that branches
    // can share requests to a host.
    const branches = await readBranchCandidates(cache, batchParts.branchReads, requests)

    async function readPullRequests(context: CorrelationContext, task: TaskSummary | null, branch?: BranchCandidates) {
      const { repoId, worktreePath, upstreamRef, upstream, remotes } = context
      // A link without a repository counts for every worktree of the task. In a worktree of
      // repository A, a link scoped to B is left out, while an unscoped one is read and may be
      // scoped to A below.
      const links = task?.prLinks.filter((link) => isLive(link) && (link.repoId ?? repoId) === repoId) ?? []
      // The empty id is harmless: without a task there are no links, so nothing is logged under
      // it.
      const linked = await correlatePullRequests(task?.id ?? '', links)
      const pullRequests = await joinPullRequests(linked.pullRequests, branch)
      const held = pullRequests.filter(({ checkout }) => checkout)
      if (task) scopeLinks(task.id, repoId, held)
      if (context.branch) {
        // Passes on just the pull requests whose head was proven in this worktree, not those that
        // merely share the branch name.
        const [attributed, upstreamRemote] = [held.map(({ entry }) => entry), upstream?.remote ?? null]
        await detectMergeTarget({
          worktreePath,
          branch: context.branch,
          upstreamRef,
          upstreamRemote,
          attributed,
          remotes,
        })
      }
      const failed = branch?.failures.map(({ providerId }) => providerId) ?? []
      const pullRequestCompleteness = completenessOf(linked.pullRequestCompleteness, failed)
      return {
        pullRequests,
        unresolvedPullRequestUrls: linked.unresolvedLinks.map(({ url }) => url),
        ...(pullRequestCompleteness && { pullRequestCompleteness }),
      }
    }

    async function readIssues(context: CorrelationContext, task: TaskSummary | null) {
      // Without a task, the issues named by the branch are still looked up. Both reads run at the
      // same time.
      const [linked, named] = await Promise.all([
        task ? correlateIssues(task, task.issueLinks.filter(isLive)) : undefined,
        planBranchIssues(cache, reads, context).then((plan) => resolveBranchIssues(reads, plan)),
      ])
      const issues = new Map<string, CorrelatedIssue>(linked?.issues.map((found) => [issueKey(found.entry), found]))
      for (const entry of named.flatMap(({ answer }) => answer ?? [])) {
        // As with pull requests, a linked issue keeps its source and gains a flag, and an issue
        // that only the branch names is added after the linked ones.
        const known = issues.get(issueKey(entry)) ?? { source: 'branch-name', entry, linkUrls: [] }
        issues.set(issueKey(entry), { ...known, branchNamed: true })
      }
      const failed = named.flatMap(({ failures }) => failures)
      const issueCompleteness = completenessOf(linked?.issueCompleteness, failed)
      return { issues: [...issues.values()], ...(issueCompleteness && { issueCompleteness }) }
    }

    return Promise.allSettled(
      requests.map(async ({ repoId, worktreeId }, index): Promise<WorktreeCorrelations | null> => {
        const ofBranch = branches[index]!
        // Thrown inside this request's own promise, so a failed branch lookup rejects one worktree
        // and not the batch.
        if (ofBranch.status === 'rejected') throw ofBranch.reason
        const context = await cache.readCorrelationContext(repoId, worktreeId)
        if (!context) return null
        const task = tasks[index] ? toTaskSummary(tasks[index]) : null
        const [pullRequests, issues] = await Promise.all([
          readPullRequests(context, task, ofBranch.value),
          readIssues(context, task),
        ])
        const { branch, upstream, upstreamGone } = context
        return { taskId: task?.id ?? null, branch, upstream, upstreamGone, ...pullRequests, ...issues }
      }),
    )
  }

  return {
    resolveWorktreeCorrelationsBatch: (requests) => resolve(requests, withHostPatience(parts)),
    async getWorktreeCorrelations(repoId, worktreeId, taskId) {
      // Takes `parts` without the host patience of the batch method, so a single request isn't cut
      // short for a slow host. A rejected result is thrown again as an ordinary error.
      const [result] = await resolve([{ repoId, worktreeId, taskId }], parts)
      if (!result) throw new Error('worktree correlations produced no result for a request')
      if (result.status === 'rejected') throw result.reason
      return result.value
    },
  }
}
