import type { MergeBaseAnswer } from '#common/git/merge-targets.ts'
import { readCurrentHead } from '../facade/current-head.ts'
import { readInTime } from '../facade/read-budget.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { resolveBranchBase } from './branch-base.ts'

const noMergeBase: MergeBaseAnswer = { sha: null, reason: 'none' }

/**
 * Where the checked-out branch left `target`, or else its own base. Raises git's failure. While the branch is rebased, it
 * still stands where it was, and what counts is the worktree, which begins at the new base.
 */
export async function readMergeBase(
  repo: RepositoryHandle,
  target?: string | null,
  budgetMs?: number,
): Promise<MergeBaseAnswer> {
  const { branch, rebasing } = await readCurrentHead(repo)
  const answer = await readInTime(
    'the base of this branch',
    async (signal) => {
      const resolve = (against?: string | null) =>
        resolveBranchBase(repo, branch, signal, { target: against, measureSelfAgainstUpstream: true })
      const asked = await resolve(target)
      if (asked.base?.override !== 'applied' || asked.base.sha) return asked
      // The target shares no history with the branch.
      const own = await resolve()
      return own.base ? { base: { ...own.base, override: 'unusable' as const } } : own
    },
    budgetMs,
  )

  const { base, reason } = answer
  if (base) {
    const sha = rebasing ? await repo.refs.getMergeBase('HEAD', base.ref) : base.sha
    return sha ? { sha, targetBranch: base.ref, override: base.override ?? null } : noMergeBase
  }
  const hasUpstream = (await repo.branches.getBranch())?.upstream?.missing === false
  return reason === 'self' && !hasUpstream ? noMergeBase : { sha: null, reason }
}
