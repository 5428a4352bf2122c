import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'

const readsAtOnce = 8

/**
 * When somebody last worked in a repository. `stat` answers when a file was changed last, in milliseconds, and null for
 * one that can't be looked at.
 */
export async function lastRepoActivity(
  { stat }: { stat: (path: string) => Promise<number | null> },
  repoPath: string,
): Promise<number | null> {
  const gitDir = join(repoPath, '.git')
  const worktrees = await readdir(join(gitDir, 'worktrees')).catch(() => [])
  const logs = [gitDir, ...worktrees.map((name) => join(gitDir, 'worktrees', name))].map((dir) =>
    join(dir, 'logs', 'HEAD'),
  )
  const outcomes = await mapSettledWithConcurrency(logs, readsAtOnce, stat)
  const times = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? (outcome.value ?? []) : []))
  if (times.length > 0) return Math.max(...times)
  return (await stat(join(gitDir, 'index'))) ?? stat(repoPath)
}
