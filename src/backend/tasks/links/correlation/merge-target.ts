/*
 * Picks the pull request that decides a branch's merge target, turns its base into a name such as
 * `origin/main`, and has git record it. What was settled is remembered for each worktree and
 * branch, so that repeated calls needn't ask git again.
 */
import { linkMatchesRepo } from '#common/providers/remotes/link-matching.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import { isOpenPullRequest } from '#common/tasks/link-status.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { branchPullRequestsTtlMs } from '../lookups/branch-reads.ts'
import { createLookupHolds } from '../lookups/lookup-holds.ts'
import type { HostedRemote } from './correlation-cache.ts'

export interface MergeTargetEvidence {
  worktreePath: string
  branch: string
  upstreamRef: string | null
  upstreamRemote: string | null
  /** The pull requests whose head the worktree has. */
  attributed: readonly ProviderPullRequestRow[]
  remotes: readonly HostedRemote[]
}

/**
 * Notes the base of a branch's pull request as the branch into which it will be merged, unless the person has chosen
 * one.
 */
export function createMergeTargetDetector(git: Pick<GitService, 'readMergeTargets' | 'recordDetectedMergeTarget'>) {
  const memo = createLookupHolds<string>()

  return async function detectMergeTarget(evidence: MergeTargetEvidence): Promise<void> {
    const { worktreePath, branch, attributed, remotes } = evidence
    // An open pull request goes before a merged one; one that was closed unmerged decides nothing.
    const row =
      attributed.find(({ pullRequest }) => isOpenPullRequest(pullRequest)) ??
      attributed.find(({ pullRequest }) => pullRequest.merged)
    const base = row?.pullRequest.baseBranch?.trim()
    if (!row || !base) return
    // The base belongs to the remote that has the pull request's repository, which may differ from
    // the one the branch tracks.
    const holder = remotes.find((remote) => linkMatchesRepo(row.pullRequest, [remote], row.providerId))
    const remote = holder?.name ?? evidence.upstreamRemote
    const target = `${remote}/${base}`
    if (!remote || target === evidence.upstreamRef) return

    async function record(): Promise<string | undefined> {
      const known = await git.readMergeTargets(worktreePath, branch)
      // A choice by the person also returns the target, so it is remembered as settled and not
      // overwritten.
      const isSettled = known?.user || known?.detected === target
      return isSettled || (await git.recordDetectedMergeTarget(worktreePath, branch, target, known))
        ? target
        : undefined
    }
    const key = `${worktreePath}\0${branch}`
    const remembered = await memo.lookup(key, {}, branchPullRequestsTtlMs, record)
    // The key leaves out the target. If `origin/main` is remembered and the base is now `dev`, the
    // record must run again.
    if (remembered && remembered !== target)
      await memo.lookup(key, { forceRefresh: true }, branchPullRequestsTtlMs, record)
  }
}
