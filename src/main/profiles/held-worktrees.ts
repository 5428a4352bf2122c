import { existsSync } from 'node:fs'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { findGitPath } from '#backend/git/process/locator.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { parseWorktreeList } from '#backend/git/providers/worktrees/worktree-list.ts'
import { readProfileDatabase } from './profile-data.ts'

/** The tasks of a profile, which may hold worktrees, and its repositories. */
export interface WorktreeHolders {
  repoPaths: readonly string[]
  taskIds: ReadonlySet<string>
}

export async function readWorktreeHolders(databasePath: string): Promise<WorktreeHolders> {
  // The profile was never opened.
  if (!existsSync(databasePath)) return { repoPaths: [], taskIds: new Set() }
  return readProfileDatabase(databasePath, (db) => ({
    repoPaths: db
      .prepare<{ path: string }>('SELECT path FROM repos')
      .all()
      .map(({ path }) => path),
    taskIds: new Set(
      db
        .prepare<{ id: string }>('SELECT id FROM tasks')
        .all()
        .map(({ id }) => id),
    ),
  }))
}

/**
 * Frees the worktrees that tasks without a profile hold. Those in the removed folders go, since git would never let anyone
 * check out their branches again; others that can't be found may lie on a drive that is not connected.
 */
export async function releaseWorktrees(
  { repoPaths, taskIds }: WorktreeHolders,
  removedFolders: readonly string[],
  onFailure: (err: unknown) => void,
): Promise<void> {
  const repos = taskIds.size > 0 ? repoPaths.filter((path) => existsSync(path)) : []
  if (repos.length === 0) return
  const { path: program } = await findGitPath()
  const releaseIn = async (cwd: string) => {
    const git = async (...args: string[]) => (await runExecFile(program, args, undefined, { cwd })).stdout
    for (const { path, locked, type, sha } of parseWorktreeList(
      await git('worktree', 'list', '--porcelain'),
      cwd,
      [],
    )) {
      if (!taskIds.has(taskIdOfLockReason(locked === true ? null : locked || null) ?? '')) continue
      if (!removedFolders.some((folder) => isAtOrBelow(path, folder))) {
        await git('worktree', 'unlock', path)
        continue
      }
      // Git's entry is the last thing that names commits on no branch.
      const onlyThere = ['rev-list', '-n1', sha ?? '', '--not', '--branches', '--tags', '--remotes', '--']
      if (type === 'detached' && sha && (await git(...onlyThere)))
        await git('branch', `detached-${sha.slice(0, 7)}`, sha)
      await git('worktree', 'remove', '--force', '--force', path)
    }
  }
  for (const repo of repos) await releaseIn(repo).catch(onFailure)
}
