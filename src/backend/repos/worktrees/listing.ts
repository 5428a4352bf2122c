import { join } from 'node:path'
import type { WorktreeEntry, WorktreeLockState } from '#common/git/worktrees.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { commonGitDirOf, readSmallFile } from '#backend/git/process/git-dir-files.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { canonicalKey, findAtPath, toWorktreeEntry } from './worktree-entry.ts'
import { exists, findAdminEntry } from './worktree-folder.ts'

/** A repository's worktrees as the person is to see them. */
export interface WorktreeListing {
  list: (repo: RepositoryHandle, repoId: string, options?: { fresh?: boolean }) => Promise<WorktreeEntry[]>
  announce(repo: RepositoryHandle, worktrees: readonly WorktreeEntry[]): void
  /** Keeps a worktree out of the listings while it is being deleted, or discovery would find it anew. */
  hide(path: string): Promise<Disposable>
}

export function createWorktreeListing({ lib, events }: Pick<GitServiceParts, 'lib' | 'events'>): WorktreeListing {
  const hidden: string[] = []

  return {
    async list(repo, repoId, { fresh } = {}) {
      const [worktrees, ignoredRoots] = await Promise.all([
        repo.worktrees.getWorktrees({ force: fresh }),
        lib.provider.getIgnoredWorktreeRoots(repo.path),
      ])
      const present = worktrees.filter(
        ({ path, prunable }) => !prunable && !ignoredRoots.some((root) => isAtOrBelow(path, root)),
      )
      const keys = hidden.length > 0 ? await Promise.all(present.map(({ path }) => canonicalKey(path))) : []
      return present.filter((_, at) => !hidden.includes(keys[at]!)).map((worktree) => toWorktreeEntry(repoId, worktree))
    },

    announce: (repo, worktrees) => void events.emit('worktrees-changed', { repoPath: repo.path, worktrees }),

    async hide(path) {
      const key = await canonicalKey(path)
      hidden.push(key)
      return { [Symbol.dispose]: () => void hidden.splice(hidden.indexOf(key), 1) }
    },
  }
}

/** Afresh, and also one whose folder is gone. */
export const findRegisteredWorktree = async (repo: RepositoryHandle, path: string): Promise<GitWorktree | undefined> =>
  findAtPath(await repo.worktrees.getWorktrees({ force: true }), path)

/** Fails when git does. During a rebase git lists the worktree as detached, and still needs the branch to finish. */
export async function findBranchHolder(
  lib: GitLibrary,
  repo: RepositoryHandle,
  branch: string,
): Promise<GitWorktree | undefined> {
  for (const worktree of await repo.worktrees.listWorktreesNow()) {
    if (worktree.branchName === branch) return worktree
    if (worktree.type !== 'detached' || worktree.prunable) continue
    const paused = await lib.forRepo(worktree.path).pausedOps.getPausedOperationStatus()
    if (paused?.type === 'rebase' && shortRefName(paused.incoming.name) === branch) return worktree
  }
  return undefined
}

/** For a page: what can't be read counts as no lock. */
export async function readLockState(repo: RepositoryHandle, path: string): Promise<WorktreeLockState> {
  const locked = (await readLock(repo, path).catch(() => undefined)) ?? false
  return { locked: locked !== false, reason: typeof locked === 'string' ? locked : null }
}

/** Git keeps the lock in a file. Where the worktree's folder no longer leads there, only git's list does. */
export async function readLock(repo: RepositoryHandle, path: string): Promise<GitWorktree['locked'] | undefined> {
  const entry = await findAdminEntry(commonGitDirOf(await repo.config.getGitDir()), path)
  if (!entry || !(await exists(entry))) return (await findRegisteredWorktree(repo, path))?.locked
  const reason = await unlessMissing(readSmallFile(join(entry, 'locked')))
  return reason === undefined ? false : reason.trim() || true
}
