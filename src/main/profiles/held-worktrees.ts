import { existsSync } from 'node:fs'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { findGitPath } from '#backend/git/process/locator.ts'
import { parseWorktreeList } from '#backend/git/providers/worktrees/worktree-list.ts'
import { readProfileDatabase } from './profile-data.ts'

/** Whose tasks may hold worktrees, and in which repositories. */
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
 * Frees the worktrees that tasks without a profile hold, and the branches of those whose folder is gone: git would never
 * let anyone check them out or delete them again.
 */
export async function releaseWorktrees({ repoPaths, taskIds }: WorktreeHolders): Promise<void> {
  const repos = taskIds.size > 0 ? repoPaths.filter((path) => existsSync(path)) : []
  if (repos.length === 0) return
  const { path: program } = await findGitPath()
  for (const cwd of repos) {
    const git = (...args: string[]) => runExecFile(program, ['worktree', ...args], undefined, { cwd })
    const { stdout } = await git('list', '--porcelain')
    for (const { path, locked } of parseWorktreeList(stdout, cwd, [])) {
      if (!taskIds.has(taskIdOfLockReason(locked === true ? null : locked || null) ?? '')) continue
      await (existsSync(path) ? git('unlock', path) : git('remove', '--force', '--force', path))
    }
  }
}
