/** Finds the worktree that has the head of a pull request. */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import { linkMatchesRepo } from '#common/providers/remotes/link-matching.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { PullRequestCheckout } from '#common/tasks/correlations.ts'
import { isOpenStatus, pullRequestStatus, type PullRequestStatus } from '#common/tasks/link-status.ts'
import type { TaskPrLink } from '#common/tasks/task-summary.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { isSameText } from '#common/text/compare-text.ts'
import type { CorrelationCache, CorrelationContext, HostedRemote } from './correlation-cache.ts'

export interface PrCheckoutCandidate {
  providerId: ProviderId
  url: string
  repoName: string
  repoOwner: string | undefined
  headBranch: string
  baseBranch?: string
  /** The repository of the head; set only for a fork. */
  headRepo?: { owner: string; name?: string }
  status: PullRequestStatus
  headSha: string | null
  settledBy: string | null
  headRepoUnknown: boolean
}

export interface Checkout {
  checkout: PullRequestCheckout
  path: string
  /** The name of the local branch, and that of its upstream where it differs. */
  branches: string[]
  remotes: HostedRemote[]
  /** The default branches of the remotes. */
  trunks: string[]
}

/**
 * Whether a worktree has the head of a pull request. `unfetched`: it was merged after the worktree's last commit, and
 * nothing that was fetched tells whether that commit was included.
 */
export type HeadProof = 'holds' | 'refuted' | 'unfetched' | 'unknown'

type ProofReads = Pick<
  GitService,
  | 'readHeadCommit'
  | 'firstParentWalkTo'
  | 'walkMetCommitBelow'
  | 'hasCommitsOfItsOwn'
  | 'isAncestor'
  | 'hasLandedOnTarget'
>

const proofConcurrency = 4

export function prCheckoutCandidate(link: TaskPrLink): PrCheckoutCandidate | undefined {
  const { providerId, url, headBranch, headIsFork, headRepo } = link
  const item = parseItemLink(url, providerId)
  const status = pullRequestStatus(link)
  if (!isProviderId(providerId) || !item?.repo || !headBranch) return undefined
  if ((!isOpenStatus(status) && headIsFork === null) || (headIsFork && !headRepo)) return undefined
  return {
    providerId,
    url,
    repoName: item.repo,
    repoOwner: item.owner && joinOwnerAndProject(item.owner, item.project),
    headBranch,
    ...(headIsFork && { headRepo: headRepo as PrCheckoutCandidate['headRepo'] }),
    status,
    headSha: link.headSha,
    settledBy: link.closedAt,
    headRepoUnknown: headIsFork === null,
  }
}

export function candidateOfRow({ providerId, pullRequest }: ProviderPullRequestRow): PrCheckoutCandidate {
  const { url, repoName, repoOwner, headBranch = '', baseBranch, headRepo } = pullRequest
  return {
    providerId,
    url,
    repoName,
    repoOwner,
    headBranch,
    baseBranch,
    ...(headRepo?.isFork && { headRepo }),
    status: pullRequestStatus(pullRequest),
    headSha: pullRequest.headSha ?? null,
    settledBy: pullRequest.closedAt ?? null,
    headRepoUnknown: pullRequest.headRepoUnknown === true,
  }
}

/** Reads the branch and head of a worktree; undefined on a detached head. */
export async function readCheckout(
  cache: CorrelationCache,
  { repoPath, worktreeId, worktreePath: path, branch, upstream, remotes }: CorrelationContext,
): Promise<Checkout | undefined> {
  if (!branch) return undefined
  const trunks = [...(await cache.defaultBranches(repoPath)).values()]
  // A new branch often tracks the trunk that it was started from, which is not where it is published.
  const isPublishedAs = upstream && !isSameText(branch, upstream.branch) && !trunks.includes(upstream.branch)
  const branches = isPublishedAs ? [branch, upstream.branch] : [branch]
  return { checkout: { worktreeId, branch }, path, branches, remotes, trunks }
}

export function checkoutFitsPullRequest({ branches, remotes, trunks }: Checkout, pull: PrCheckoutCandidate): boolean {
  const { providerId, url, headBranch, headRepo, repoName } = pull
  if (!branches.some((branch) => isSameText(branch, headBranch))) return false
  const fork = headRepo && { url, repoOwner: headRepo.owner, repoName: headRepo.name ?? repoName }
  if (fork && linkMatchesRepo(fork, remotes, providerId)) return true
  // The trunk of somebody's fork is not ours, though it has the same name.
  return linkMatchesRepo(pull, remotes, providerId) && !(fork && trunks.includes(headBranch))
}

/**
 * Checks whether a worktree has the head of a pull request. The names of branches are reused, so a closed pull request
 * must be proven to consist of this worktree's commits.
 */
export async function proveCheckoutHead(
  git: ProofReads,
  { status, headRepoUnknown, headSha, settledBy, baseBranch }: PrCheckoutCandidate,
  { path, checkout, branches }: Checkout,
  { mayRefute }: { mayRefute: boolean },
): Promise<HeadProof> {
  if (isOpenStatus(status)) return 'holds'
  if (headRepoUnknown || (!headSha && !settledBy)) return 'unknown'
  const head = await git.readHeadCommit(path)
  if (!head) return 'unknown'
  const own = branches.filter((name) => name === checkout.branch || name !== baseBranch)
  const hasOwnCommits = (sha: string) => git.hasCommitsOfItsOwn(path, sha, own)

  if (headSha) {
    const walk = await git.firstParentWalkTo(path, headSha, head.sha)
    if (walk?.onLine) return 'holds'
    // On its host the branch went on before the merge, as when somebody brought it up to date there.
    const isBelow = !walk && (await git.isAncestor(path, head.sha, headSha).catch(() => false))
    if (isBelow && (await hasOwnCommits(head.sha))) return 'holds'
    // The merged head may be in no branch any more, as after a squash, and never be fetched. The target has its work.
    if (!walk && status === 'merged' && Date.parse(settledBy ?? '') >= Date.parse(head.committedAt))
      return (await git.hasLandedOnTarget(path, checkout.branch).catch(() => false)) ? 'holds' : 'unfetched'
    if (!walk || !mayRefute || !(await hasOwnCommits(head.sha))) return 'unknown'
    if ((await hasOwnCommits(walk.lastWalked)) !== false) return 'unknown'
    return (await git.walkMetCommitBelow(path, headSha, walk.lastWalked)) ? 'refuted' : 'unknown'
  }
  const sinceSettled = Date.parse(head.committedAt) - Date.parse(settledBy!)
  if (Number.isNaN(sinceSettled) || (sinceSettled > 0 && !mayRefute) || !(await hasOwnCommits(head.sha))) {
    return 'unknown'
  }
  return sinceSettled > 0 ? 'refuted' : 'holds'
}

/**
 * The worktree of each pull request, by the pull request's address: the first one of the task that is proven to have
 * its head.
 */
export async function findCheckouts(
  git: ProofReads,
  cache: CorrelationCache,
  entries: readonly { repoId: string; worktreeId: string; goneAt: string | null }[],
  candidates: readonly PrCheckoutCandidate[],
): Promise<Map<string, PullRequestCheckout>> {
  const found = new Map<string, PullRequestCheckout>()
  if (candidates.length === 0) return found
  const discovering = entries.map(async ({ repoId, worktreeId, goneAt }) => {
    const find = async () => {
      const context = !goneAt && (await cache.readCorrelationContext(repoId, worktreeId))
      return context ? readCheckout(cache, context) : undefined
    }
    // One that can't be read is proven to hold nothing, and others may.
    return (await find().catch(goOnWithout('a worktree that may hold a pull request'))) ?? []
  })
  const checkouts = (await Promise.all(discovering)).flat()
  const pairs = candidates.flatMap((candidate) =>
    checkouts.flatMap((checkout) => (checkoutFitsPullRequest(checkout, candidate) ? [{ candidate, checkout }] : [])),
  )
  const proofs = await mapSettledWithConcurrency(pairs, proofConcurrency, ({ candidate, checkout }) =>
    proveCheckoutHead(git, candidate, checkout, { mayRefute: false }),
  )
  for (const [index, { candidate, checkout }] of pairs.entries()) {
    const proof = proofs[index]!
    const holds = proof.status === 'fulfilled' && proof.value === 'holds'
    if (holds && !found.has(candidate.url)) found.set(candidate.url, checkout.checkout)
  }
  return found
}
