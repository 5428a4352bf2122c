import { sleep } from '#backend/foundation/processes/sleep.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findRegisteredWorktree } from './listing.ts'
import { notOurFolder, removeWorktreeFolder } from './worktree-folder.ts'

const maxRetries = 4
const retryStepMs = 300

/** Git had accepted the folder as its worktree and begun to delete it. */
const showsOwnership = /failed to delete '/
const isTransient =
  /Device or resource busy|Resource temporarily unavailable|being used by another process|\.lock': File exists/i
const isNoLongerWorktree = /is not a working tree|validation failed, cannot remove working tree/

/** Removes an unlocked worktree from git and from the disk. Without `force`, git refuses one with uncommitted changes. */
export async function removeWorktree(
  lib: GitLibrary,
  repo: RepositoryHandle,
  path: string,
  force: boolean,
): Promise<void> {
  const args = ['worktree', 'remove', ...(force ? ['--force'] : []), '--', path]
  let gitConfirmedOwnership = false
  for (let retry = 1; ; retry++) {
    try {
      await runGit(lib, repo.path, args)
      return
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      const { message, stderr } = err
      gitConfirmedOwnership ||= showsOwnership.test(message)
      if (isTransient.test(message) && retry <= maxRetries) await sleep(retryStepMs * retry)
      else if (gitConfirmedOwnership || isNoLongerWorktree.test(message))
        return removeRemains(lib, repo, path, gitConfirmedOwnership, stderr)
      else
        throw new WorktreeDeleteError(
          { reason: findFailureReason('worktree-delete', err), gitCommand: { repoPath: repo.path, args } },
          err,
        )
    }
  }
}

async function removeRemains(
  lib: GitLibrary,
  repo: RepositoryHandle,
  path: string,
  gitConfirmedOwnership: boolean,
  stderr: string | undefined,
) {
  if (await findRegisteredWorktree(repo, path)) await repo.worktrees.pruneWorktrees()
  if (await findRegisteredWorktree(repo, path)) {
    throw commandFailed(
      `Unable to delete worktree ${path} \u2014 git still lists it as a registered worktree after cleanup. Try again, or remove it with git worktree remove.`,
      stderr,
    )
  }
  if (await removeWorktreeFolder(await lib.provider.findCommonGitDir(repo.path), path, { gitConfirmedOwnership }))
    return
  throw notOurFolder(path)
}
