/*
 * Turns a pull request and the place chosen for it into the `RepoConfig` of a launch. The fields
 * that every strategy shares are gathered once in `place`, and a switch then adds what the chosen
 * strategy needs. A choice that lacks a required worktree, branch or snapshot throws, while a
 * `pr-branch` whose head can't be used becomes a new branch.
 */
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { PlaceStrategy, RepoConfig } from '#common/tasks/repo-config.ts'

/** Where somebody wants to work on a pull request. */
export interface PrPlaceChoice {
  strategy: Exclude<PlaceStrategy, 'direct'>
  worktreeId?: string
  /** Only with `replace-worktree`: the state of the replaced worktree that the person agreed to lose. */
  snapshotId?: string
  branch?: string
  baseBranch?: string
}

/** Writes the chosen place as a launch needs it. Offer only choices whose values are known. */
export function buildPrRepoConfig(
  pullRequest: ProviderPullRequest,
  prProviderId: ProviderId,
  choice: PrPlaceChoice,
  repo: { id: string; path: string },
): RepoConfig {
  const { baseBranch, captureId, capturedAt, draft, headBranch, headRepo: fork, merged, number } = pullRequest
  const place = {
    repoId: repo.id,
    repoPath: repo.path,
    prUrl: pullRequest.url,
    prProviderId,
    prSnapshot: {
      capturedAt,
      ...(captureId !== undefined && { captureId }),
      identifier: String(number),
      title: pullRequest.title,
      state: pullRequest.state,
      draft,
      merged,
      headBranch: headBranch ?? null,
      ...(pullRequest.authoredByMe !== undefined && { authoredByMe: pullRequest.authoredByMe }),
    },
  }
  // Null means that the branch is not known to come from a fork. Absent clone addresses become
  // null too.
  const headRepo = fork?.isFork
    ? { owner: fork.owner, cloneHttps: fork.cloneHttps ?? null, cloneSsh: fork.cloneSsh ?? null }
    : null
  // This is the pull request's own base. The base in `choice` counts only in `newBranch`.
  const base = baseBranch ? { baseBranch } : {}
  const { branch = '', snapshotId, strategy, worktreeId } = choice
  switch (strategy) {
    case 'existing-worktree':
      if (!worktreeId) throw new Error("buildPrRepoConfig: 'existing-worktree' missing worktreeId")
      return { ...place, strategy, worktreeId }
    case 'replace-worktree':
      if (!worktreeId || !headBranch || !snapshotId) {
        throw new Error("buildPrRepoConfig: 'replace-worktree' missing worktreeId/headBranch/snapshotId")
      }
      return { ...place, strategy, worktreeId, branch: headBranch, snapshotId, headRepo, ...base }
    case 'pr-branch':
      // Without a known head repository, the branch name alone doesn't tell where to fetch from,
      // so the answer's strategy is then `new-branch`.
      if (headBranch && !pullRequest.headRepoUnknown)
        return { ...place, strategy, branch: headBranch, headRepo, ...base }
      return newBranch(place, choice, baseBranch)
    case 'new-branch':
      return newBranch(place, choice, baseBranch)
    case 'main':
      return { ...place, strategy }
    case 'new-branch-in-place':
      return { ...place, strategy, ...(branch && { branchName: branch }) }
    case 'branch':
    case 'branch-in-place':
      return { ...place, strategy, branch }
  }
}

function newBranch(
  place: Pick<RepoConfig, 'repoId' | 'repoPath' | 'prUrl' | 'prProviderId' | 'prSnapshot'>,
  { branch, baseBranch }: PrPlaceChoice,
  baseOfPullRequest: string | undefined,
): RepoConfig {
  // An empty string in the choice still beats the pull request's base and is then left out below:
  // `''` over `main` gives no `baseBranch`.
  const base = baseBranch ?? baseOfPullRequest
  return {
    ...place,
    strategy: 'new-branch',
    ...(branch && { branchName: branch }),
    ...(base && { baseBranch: base }),
  }
}
