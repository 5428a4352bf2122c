import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { withinBudget } from '#backend/repos/facade/read-budget.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { resolveBranchBase } from '#backend/repos/summaries/branch-base.ts'
import { syncRefusal } from './sync-error.ts'

/**
 * The ref that a branch is to be brought up to date with: the requested one, else the branch's own base. `strict` takes no
 * other than the requested one.
 */
export async function resolveSyncTarget(
  repository: RepositoryHandle,
  target: string | undefined,
  head: string | undefined,
  strict = false,
): Promise<string | null> {
  const branch = head || (await repository.branches.getCurrentBranchReference())?.name
  const answer = await withinBudget((signal) => resolveBranchBase(repository, branch, signal, { target }))
  // Nobody may take a branch that wasn't read for one without a target.
  if (!answer) throw syncRefusal('Finding the target of this branch took too long. Try again.')
  const { base } = answer
  if (base?.override !== 'applied') {
    if (strict) return null
    if (target && branch && (await isLevelWithUpstream(repository, branch, target))) return target
  }
  return base?.ref ?? null
}

/** A branch that sits exactly on its upstream has no base there, but is synced with it all the same. */
async function isLevelWithUpstream(repository: RepositoryHandle, name: string, target: string): Promise<boolean> {
  const branch = await repository.branches.getBranch(name)
  if (branch?.name !== name || branch.detached || branch.upstream?.missing || branch.upstream?.name !== target)
    return false
  const { head, tip } = await resolveEndsNow(repository, branch.refName, target)
  return tip !== undefined && tip === head
}

/**
 * The commits between which an update lies: that of the ref, and the tip that it would take from the target. To git, a
 * tag of the target's name would come first.
 */
export async function resolveEndsNow(
  { refs }: RepositoryHandle,
  ref: string,
  target: string,
): Promise<{ head: string | undefined; tip: string | undefined }> {
  const [head, ...tips] = await refs.resolveCommits([ref, headsPrefix + target, remotesPrefix + target, target])
  return { head, tip: tips.find(Boolean) }
}
