/*
 * Brings a resting worktree up to its upstream: it looks, fetches, looks again, and moves only a
 * branch that is purely behind.
 */
import type { FetchIntent } from '#common/git/network.ts'
import { catchUpTo } from '../checkout/head-moves.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'

/** The checked-out branch, unless something is uncommitted or under way there. */
async function readRestingBranch(repo: RepositoryHandle) {
  // `force` is passed to all three, since the decision to move files rests on the state of this
  // moment.
  const [status, paused, branch] = await Promise.all([
    repo.status.getStatus({ branch: false, force: true }),
    repo.pausedOps.getPausedOperationStatus({ force: true }),
    repo.branches.getBranch(undefined, { force: true }),
  ])
  return status.files.length === 0 && !paused && !branch?.detached ? branch : undefined
}

export const createWorktreeCatchUp = ({ lib, remoteAccess }: Pick<GitServiceParts, 'lib' | 'remoteAccess'>) => ({
  /** Fetches, and fast-forwards a clean worktree to its upstream while `mayMove`. Answers the move. */
  catchUpWorktree: repositoryOperation(lib, async (repo, intent: FetchIntent, mayMove: () => boolean) => {
    const before = await readRestingBranch(repo)
    const remote = before?.upstream?.remote
    if (!remote) return undefined
    await remoteAccess.fetch(repo, { remote, preserveFetchHead: true }, intent)

    // The fetch takes time, in which someone may have switched branches or begun to edit, so the
    // first look no longer counts.
    const branch = await readRestingBranch(repo)
    const state = branch?.name === before.name ? branch.upstream?.state : undefined
    // Behind 3 and ahead 0 moves by 3 commits; ahead 1 rules out a fast-forward. `mayMove` is
    // asked last, right before the move.
    if (!state?.behind || state.ahead > 0 || !mayMove()) return undefined
    await catchUpTo(lib, repo, '@{upstream}')
    return { branch: before.name, commits: state.behind }
  }),
})
