import { readdir } from 'node:fs/promises'
import { isFullSha } from '#common/git/revisions.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { resolvePath } from '#backend/git/paths.ts'
import { readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findRegisteredWorktree } from './listing.ts'
import { notOurFolder, removeJunctions, removeWorktreeFolder } from './worktree-folder.ts'

const maxRetries = 4
const retryStepMs = 300
const autostashFiles = ['rebase-merge/autostash', 'rebase-apply/autostash', 'MERGE_AUTOSTASH']

/** Git had accepted the folder as its worktree and begun to delete it. */
const showsOwnership = /failed to delete '/
const isTransient =
  /Device or resource busy|Resource temporarily unavailable|being used by another process|\.lock': File exists/i
/** Git says so of every worktree with submodules, whatever state they are in, unless it is forced. */
const holdsSubmodules = /containing submodules cannot be moved or removed/
const isNoLongerWorktree = /is not a working tree|validation failed, cannot remove working tree/

/**
 * Removes an unlocked worktree from git and from the disk. Without `force`, git refuses one with uncommitted changes, and
 * `assertSubmodulesLoseNothing` has to answer for one with submodules.
 */
export async function removeWorktree(
  lib: GitLibrary,
  repo: RepositoryHandle,
  path: string,
  { force, assertSubmodulesLoseNothing }: { force: boolean; assertSubmodulesLoseNothing: () => Promise<void> },
): Promise<void> {
  let args = ['worktree', 'remove', ...(force ? ['--force'] : []), '--', path]
  await keepAutostash(lib, repo, path)
  if (process.platform === 'win32') await removeJunctions(path)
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
      else if (holdsSubmodules.test(message) && !args.includes('--force')) {
        await assertSubmodulesLoseNothing()
        args = ['worktree', 'remove', '--force', '--', path]
      } else if (gitConfirmedOwnership || isNoLongerWorktree.test(message))
        return removeRemains(lib, repo, path, gitConfirmedOwnership, stderr)
      else
        throw new WorktreeDeleteError(
          { reason: findFailureReason('worktree-delete', err), gitCommand: { repoPath: repo.path, args } },
          err,
        )
    }
  }
}

/**
 * Changes that a paused rebase or merge put aside show in no status, and only git's entry of the worktree names them, which
 * outlives the folder.
 */
export async function keepAutostash(lib: GitLibrary, repo: RepositoryHandle, path: string): Promise<void> {
  const entries = `${await lib.provider.findCommonGitDir(repo.path)}/worktrees`
  for (const id of (await unlessMissing(readdir(entries))) ?? []) {
    const entry = `${entries}/${id}`
    const names = (await readWorktreePointer(entry).catch(() => undefined)) === resolvePath(path, '.git')
    for (const file of names ? autostashFiles : []) {
      const sha = (await unlessMissing(readSmallFile(`${entry}/${file}`)))?.trim()
      if (sha && isFullSha(sha))
        await runGit(lib, repo.path, ['stash', 'store', '--message', `autostash of ${path}`, sha])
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
  const registered = await findRegisteredWorktree(repo, path)
  if (registered) await repo.worktrees.pruneWorktree(registered.path)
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
