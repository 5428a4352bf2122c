import type { MovedWorktree } from '#common/git/worktrees.ts'
import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

export interface MovedWorktreeStore {
  /**
   * Gives a worktree that has moved on the disk its new id, since ids follow the place. Its tasks, comments, terminals
   * and all else that names it by its id or path go along, except for its sessions, which may be running. At the former
   * place it is noted that nothing lies there.
   */
  moveWorktree(move: MovedWorktree): void
}

export function createMovedWorktreeStore({ db, transaction }: TableContext): MovedWorktreeStore {
  const byId = [
    'UPDATE OR IGNORE task_worktrees SET worktree_id = :id WHERE worktree_id = :formerId',
    'UPDATE OR REPLACE checkout_push_baselines SET worktree_id = :id WHERE worktree_id = :formerId',
  ].map((sql) => db.prepare(sql))
  const byIdAndPath = [
    `UPDATE review_items SET home_key = task_id || ':' || :id, worktree_id = :id, root = iif(root IS NULL, NULL, :path)
     WHERE home_key = task_id || ':' || :formerId`,
    'UPDATE terminals SET worktree_id = :id, worktree_path = :path WHERE worktree_id = :formerId',
  ].map((sql) => db.prepare(sql))
  const moveSwitches = db.prepare('UPDATE OR REPLACE mcp_session_switches SET folder = ? WHERE folder = ?')
  const leaveTasks = db.prepare('DELETE FROM task_worktrees WHERE worktree_id = ?')
  const leavePlace = db.prepare(`
    UPDATE worktrees SET branch = NULL, is_main = 0, base = NULL, created_by = NULL, session_id = NULL,
      git_dir_id = NULL, gone_at = coalesce(gone_at, ?) WHERE id = ?`)

  return {
    moveWorktree: ({ former: { id: formerId, path: formerPath }, now: { id, path } }) =>
      transaction(() => {
        for (const step of byId) step.run({ id, formerId })
        for (const step of byIdAndPath) step.run({ id, path, formerId })
        moveSwitches.run(locationKey(path), locationKey(formerPath))
        leaveTasks.run(formerId)
        leavePlace.run(new Date().toISOString(), formerId)
      }),
  }
}
