import type { TableContext } from '../table-context.ts'

/** The commit that was last seen pushed from a worktree. */
export interface PushBaseline {
  /** The commit; null before the first push. */
  sha: string | null
  /** How many entries the reflog of the pushed branch had then; null when that isn't known. */
  logCount: number | null
}

export interface PushBaselineStore {
  getPushBaseline(worktreeId: string): PushBaseline | undefined
  setPushBaseline(worktreeId: string, sha: string | null, logCount?: number | null): void
  /**
   * Deletes the records of worktrees that no longer exist, or have no task outside of the archive. Answers how many
   * went.
   */
  prunePushBaselines(): number
}

export function createPushBaselinesStore({ db }: TableContext): PushBaselineStore {
  const select = db.prepare<PushBaseline>(
    `SELECT nullif(pushed_sha, '') AS sha, pushed_log_count AS logCount FROM checkout_push_baselines WHERE worktree_id = ?`,
  )
  const save = db.prepare(`
    INSERT INTO checkout_push_baselines (worktree_id, pushed_sha, pushed_log_count, recorded_at) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET
      pushed_sha = excluded.pushed_sha, pushed_log_count = excluded.pushed_log_count, recorded_at = excluded.recorded_at`)
  const prune = db.prepare(`
    DELETE FROM checkout_push_baselines WHERE worktree_id NOT IN (
      SELECT bound.worktree_id FROM task_worktrees AS bound
      JOIN tasks ON tasks.id = bound.task_id AND tasks.status <> 'archived'
      LEFT JOIN worktrees ON worktrees.id = bound.worktree_id
      WHERE worktrees.gone_at IS NULL)`)

  return {
    getPushBaseline: (worktreeId) => select.get(worktreeId),
    setPushBaseline: (worktreeId, sha, logCount = null) =>
      void save.run(worktreeId, sha ?? '', logCount, new Date().toISOString()),
    prunePushBaselines: () => prune.run().changes,
  }
}
