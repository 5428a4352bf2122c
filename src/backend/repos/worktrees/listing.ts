import { realpath } from 'node:fs/promises'
import type { WorktreeEntry, WorktreeLockState } from '#common/git/worktrees.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { canonicalKey, findAtPath, toWorktreeEntry } from './worktree-entry.ts'
import { exists } from './worktree-folder.ts'

/** A repository's worktrees as the person is to see them. */
export interface WorktreeListing {
  list: (repo: RepositoryHandle, repoId: string, options?: { fresh?: boolean }) => Promise<WorktreeEntry[]>
  announce(repo: RepositoryHandle, worktrees: readonly WorktreeEntry[]): void
  /** Keeps a worktree out of the listings while it is being deleted, or discovery would find it anew. */
  hide(path: string): Promise<Disposable>
}

export function createWorktreeListing({
  lib,
  db,
  events,
}: Pick<GitServiceParts, 'lib' | 'db' | 'events'>): WorktreeListing {
  const hidden: string[] = []

  /** Where the git directory lies elsewhere, as a submodule's does, git lists that in place of the main worktree. */
  async function withWorkingFolder(worktree: GitWorktree, repo: RepositoryHandle, repoId: string) {
    if (!worktree.isDefault || worktree.type === 'bare' || (await exists(`${worktree.path}/.git`))) return worktree
    const folder = db.getRepos().find(({ id }) => id === repoId)?.path ?? repo.path
    const gitDir = await resolveGitDirUris(folder)
    return gitDir && !gitDir.commonUri ? { ...worktree, path: await realpath(folder) } : worktree
  }

  return {
    async list(repo, repoId, { fresh } = {}) {
      const [worktrees, ignoredRoots] = await Promise.all([
        repo.worktrees.getWorktrees({ force: fresh }),
        lib.provider.getIgnoredWorktreeRoots(repo.path),
      ])
      const present = worktrees.filter(
        ({ path, prunable }) => !prunable && !ignoredRoots.some((root) => isAtOrBelow(path, root)),
      )
      if (present[0]) present[0] = await withWorkingFolder(present[0], repo, repoId)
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
export async function findRegisteredWorktree(repo: RepositoryHandle, path: string): Promise<GitWorktree | undefined> {
  const worktrees = await repo.worktrees.getWorktrees({ force: true })
  const found = await findAtPath(worktrees, path)
  if (found) return found
  // Where the git directory lies elsewhere, git lists that in place of the repository's own folder.
  const gitDir = await resolveGitDirUris(path).catch(() => undefined)
  const main = gitDir && !gitDir.commonUri ? await findAtPath(worktrees, gitDir.uri) : undefined
  return main?.isDefault ? { ...main, path } : undefined
}

export async function readLockState(repo: RepositoryHandle, path: string): Promise<WorktreeLockState> {
  const locked = (await findRegisteredWorktree(repo, path).catch(() => undefined))?.locked ?? false
  return { locked: locked !== false, reason: typeof locked === 'string' ? locked : null }
}
