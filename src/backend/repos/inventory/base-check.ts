/*
 * Measures one branch against the base that is resolved for it alone: commits are counted first,
 * and a merge is tried only when the base has something to bring in.
 */
import type { BaseCheck } from '#common/git/worktree-inventory.ts'
import { headsPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { resolveBranchBase } from '../summaries/branch-base.ts'

/** How far a branch lags behind its own base, and whether catching up would conflict. Null without a base. */
export async function checkAgainstBase(checkout: RepositoryHandle, branch: string): Promise<BaseCheck | null> {
  const { base } = await resolveBranchBase(checkout, branch)
  if (!base) return null
  const ref = headsPrefix + branch
  // With the base on the left, `left` counts commits that only the base has.
  const behind = (await checkout.commits.getLeftRightCommitCount(`${base.ref}...${ref}`))?.left
  if (behind === undefined) return null
  // With `behind` 0 no merge is tried, so `conflicts` ends up false. A merge try that errors gives
  // null.
  const merge = behind > 0 ? await checkout.branches.getPotentialMergeConflicts(base.ref, ref) : undefined
  return {
    target: shortRefName(base.ref),
    behind,
    conflicts: merge?.status === 'error' ? null : merge?.status === 'conflicts',
    files: merge?.status === 'conflicts' ? merge.conflict.files.map(({ path }) => path) : [],
  }
}
