/*
 * Reads from git, on each call, how much uncommitted work a worktree holds and where its branch
 * stands. The two reads run side by side and share only the repository handle, so their results
 * are simply merged. If either fails the call fails, except that untracked folders which can't be
 * listed are counted roughly and flagged by `uncountedFolders`.
 */
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'

export const createWorktreeSignalReads = ({ lib }: Pick<GitServiceParts, 'lib'>) => ({
  /** Not from the live summary, which follows a moment behind: pages ask right after a change. */
  worktreeSignals: repositoryOperation(lib, async (repo): Promise<WorktreeSignals> => {
    const [uncommitted, position] = await Promise.all([countUncommitted(repo), readPosition(repo)])
    return { ...uncommitted, ...position }
  }),
})

async function countUncommitted(repo: RepositoryHandle) {
  const { files } = await repo.status.readStatus({ branch: false, priority: 'background' })
  const folders = files.filter(({ status, path }) => status === '?' && path.endsWith('/')).map(({ path }) => path)
  const inFolders =
    folders.length === 0
      ? []
      : await repo.status
          .getUntrackedFiles({ paths: folders })
          .catch(goOnWithout('the number of files in untracked folders'))
  // Entries with the same path count once, and each untracked folder gives way to the files in it.
  // With `a.ts` listed twice and `new/` holding three files that is 2 - 1 + 3 = 4; if the folder
  // can't be listed it counts as one, 2 - 1 + 1 = 2.
  return {
    uncommittedFiles: new Set(files.map(({ path }) => path)).size - folders.length + (inFolders ?? folders).length,
    untrackedWork: files.some(({ status }) => status === '?'),
    uncountedFolders: inFolders === undefined,
  }
}

async function readPosition(repo: RepositoryHandle) {
  const branch = await repo.branches.getBranch()
  const { base } = await repo.branches.getAheadOfBase(branch?.name, { priority: 'background' })
  return {
    detached: branch !== undefined && (branch.detached || branch.rebasing),
    liveUpstream: branch?.upstream?.missing === false,
    ahead: branch?.upstream?.state.ahead ?? 0,
    behind: branch?.upstream?.state.behind ?? 0,
    // Against its own upstream the default branch has `ahead` already.
    aheadOfBase: base && base.tier !== 'upstream' ? base.ahead : null,
  }
}
