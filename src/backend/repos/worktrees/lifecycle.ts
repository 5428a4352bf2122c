import { existsSync } from 'node:fs'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { followRevision } from '../checkout/head-moves.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { createWorktreeCreation } from './creation.ts'
import { inspectDeletions, type InspectedPlace } from './deletion-guard.ts'
import { createWorktreeDeletion } from './deletion.ts'
import { isHalfWritten } from './half-written.ts'
import { createWorktreeListing, readLockState } from './listing.ts'
import { createPathTurns } from './path-turns.ts'
import { createWorktreeRecreation } from './recreation.ts'
import { exists } from './worktree-folder.ts'

/** Listing, making, locking and deleting the worktrees of a repository. */
export function createWorktreeLifecycle(parts: GitServiceParts) {
  const { lib } = parts
  const listing = createWorktreeListing(parts)
  const turns = createPathTurns()
  const creation = createWorktreeCreation(parts, listing, turns)

  return {
    worktreeDiscover: repositoryOperation(lib, listing.list),
    /** For a person, who needs to know why git can't list them. */
    worktreeDiscoverOrExplain: repositoryOperation(lib, async (repo, repoId: string, options?: { fresh?: boolean }) => {
      const worktrees = await listing.list(repo, repoId, options)
      // Git goes on listing a locked worktree whose folder is gone.
      return worktrees.filter(({ path }) => existsSync(path))
    }),
    worktreeCreate: repositoryOperation(lib, creation.create),
    worktreeCreateFromBranch: repositoryOperation(lib, creation.createFromBranch),
    worktreeRecreate: repositoryOperation(lib, createWorktreeRecreation(parts, listing, creation, turns)),
    worktreeFinishReturn: repositoryOperation(lib, creation.finishReturn),
    worktreeInspectDeletion: repositoryOperation(
      lib,
      async (repo, repoId: string, path: string, excludeTaskId?: string) => {
        const [outcome] = await inspectDeletions(parts, repo, repoId, [{ path, excludeTaskId }])
        if (outcome!.status === 'rejected') throw outcome!.reason
        return outcome!.value
      },
    ),
    /** In the order of the places. */
    worktreeInspectDeletions: repositoryOperation(lib, (repo, repoId: string, places: readonly InspectedPlace[]) =>
      inspectDeletions(parts, repo, repoId, places),
    ),
    worktreeDelete: repositoryOperation(lib, createWorktreeDeletion(parts, listing, turns)),
    /**
     * Gives a worktree whose deletion was cut off the tracked files back that are gone. The others stay as they are.
     */
    worktreeRestoreFiles: repositoryOperation(lib, async (repo, path: string) => {
      if (!(await exists(path))) return
      // The file that makes a worktree of the folder may be gone too.
      await runGit(lib, repo.path, ['worktree', 'repair'], { errors: 'ignore' })
      // It counts each file that is still there as a failure.
      await runGit(lib, path, ['checkout-index', '--all', '--quiet'], { errors: 'ignore' })
    }),

    worktreeLockState: repositoryOperation(lib, readLockState),
    isWorktreeHalfWritten: repositoryOperation(lib, (repo, path: string) => isHalfWritten(lib, repo, path)),
    getWorktreeLockReason: repositoryOperation(
      lib,
      async (repo, path: string) => (await readLockState(repo, path)).reason ?? undefined,
    ),
    /** False when somebody holds a lock already. */
    worktreeLock: repositoryOperation(lib, (repo, path: string, reason: string) =>
      repo.worktrees.lockWorktree(path, { reason }).then(
        () => true,
        async (err: unknown) => {
          if (!(await readLockState(repo, path)).locked) throw err
          return false
        },
      ),
    ),
    worktreeUnlock: repositoryOperation(lib, async (repo, path: string) => {
      if ((await readLockState(repo, path)).locked) await repo.worktrees.unlockWorktree(path)
    }),

    /** Refuses where a local change would be lost. */
    resetWorktreeKeepingLocalChanges: repositoryOperation(
      lib,
      async (repo, repoId: string, worktreePath: string, sha: string) => {
        const worktree = lib.forRepo(worktreePath)
        await followRevision(lib, worktree, sha, `reset: moving to ${sha}`)
        listing.announce(repo, await listing.list(repo, repoId))
      },
    ),
  }
}

export type WorktreeLifecycle = ReturnType<typeof createWorktreeLifecycle>
