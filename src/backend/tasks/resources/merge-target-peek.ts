/*
 * Answers merge targets at once from a map in memory, which git fills in the background. A peek
 * starts a read for a worktree that is new to the map or has changed its branch, and a read that
 * changes the target tells the tasks bound to that worktree. Git events for merge targets repeat
 * the reads.
 */
import { listen } from '#backend/foundation/events/listen.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { TaskParts } from '../service/task-parts.ts'

/** Answers the chosen or detected merge targets of worktrees, for lists that can't wait for git. */
export function createMergeTargetPeek({ db, git, events }: Pick<TaskParts, 'db' | 'git' | 'events'>) {
  const known = new Map<string, { key: string; branch: string; target: string | null | undefined }>()

  async function read(worktreeId: string, path: string, branch: string): Promise<void> {
    const before = known.get(worktreeId)
    const entry = { key: locationKey(path), branch, target: before?.branch === branch ? before.target : undefined }
    // Set before the first await, so the peek that started this read finds the entry and the next
    // one starts no second read. A slow older read fills only its own object, not the entry of a
    // newer one.
    known.set(worktreeId, entry)
    const targets = await git.readMergeTargets(path, branch).catch(() => undefined)
    if (!targets || db.isClosed()) return
    // Undefined counts as null here, so a first read that yields null announces nothing.
    const told = entry.target ?? null
    entry.target = targets.user ?? targets.detected
    if (entry.target === told) return
    for (const taskId of db.boundTaskIds(worktreeId)) events.emit('task-resources-changed', { taskId })
  }

  return {
    /**
     * The merge target of a worktree; undefined the first time. When one is found, the task's resources are announced
     * again.
     */
    peekMergeTarget(this: void, worktreeId: string): string | null | undefined {
      const { path, branch, goneAt } = db.getWorktree(worktreeId) ?? {}
      if (!path || !branch || goneAt) return void known.delete(worktreeId)
      if (known.get(worktreeId)?.branch !== branch) void read(worktreeId, path, branch)
      return known.get(worktreeId)?.target
    },
    dispose: listen(events, {
      'git-changed'({ repoPath, scopes }) {
        if (!scopes.includes('merge-target')) return
        const key = locationKey(repoPath)
        const repoId = db.getRepos().find(({ path }) => locationKey(path) === key)?.id
        for (const [worktreeId, entry] of known) {
          const row = db.getWorktree(worktreeId)
          if (row?.path && (entry.key === key || row.repoId === repoId)) void read(worktreeId, row.path, entry.branch)
        }
      },
    }),
  }
}
