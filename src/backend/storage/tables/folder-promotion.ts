import type { TableContext } from '../table-context.ts'
import { locationKey, normalizeLocation } from './location-keys.ts'

export interface FolderPromotion {
  resourceId: string
  /** The id of the repository that is at `repoPath` already, or else the folder's own id. */
  repoId: string
  repoPath: string
  mainWorktreeId: string
}

export interface FolderPromotionStore {
  /**
   * Turns a folder of the catalog that has become a git repository into one, or joins it to the repository that is there
   * already: tasks, sessions and terminals of the folder go on in the main worktree. Answers the tasks whose resources
   * changed, or nothing when the folder cannot be promoted now.
   */
  promoteFolderToRepo(promotion: FolderPromotion): string[] | undefined
}

export function createFolderPromotionStore({ db, transaction, markCatalog }: TableContext): FolderPromotionStore {
  const selectFolder = db.prepare(
    `SELECT 1 FROM fs_resources WHERE id = ? AND kind = 'folder' AND owner_task_id IS NULL`,
  )
  const insertRepo = db.prepare(`
    INSERT INTO repos (id, path, path_key, name, description, added_at, last_activity_at, use_count, trusted)
    SELECT :repoId, :path, :pathKey, name, description, added_at, last_activity_at, use_count, trusted
    FROM fs_resources WHERE id = :resourceId ON CONFLICT DO NOTHING`)
  const selectRepo = db.prepare('SELECT 1 FROM repos WHERE id = ? AND path_key = ?')
  const bindTasks = db.prepare(`
    INSERT INTO task_worktrees (task_id, repo_id, worktree_id, branch, added_at)
    SELECT task_id, :repoId, :worktreeId, (SELECT branch FROM worktrees WHERE id = :worktreeId), added_at
    FROM task_fs_resources WHERE resource_id = :resourceId AND binding_state IS NOT 'removing' ON CONFLICT DO NOTHING`)
  const selectTasks = db.prepare<{ id: string }>('SELECT task_id AS id FROM task_fs_resources WHERE resource_id = ?')
  // A folder's place has the folder's id where that of a worktree has its repository's.
  const movePlaces = ['session_metadata', 'terminals'].map((table) =>
    db.prepare(`UPDATE ${table} SET repo_id = :repoId, worktree_id = :worktreeId WHERE repo_id = :resourceId`),
  )
  const deleteFolder = db.prepare('DELETE FROM fs_resources WHERE id = ?')

  return {
    promoteFolderToRepo: ({ resourceId, repoId, repoPath, mainWorktreeId: worktreeId }) =>
      transaction(() => {
        const pathKey = locationKey(repoPath)
        if (!selectFolder.get(resourceId)) return undefined
        insertRepo.run({ repoId, path: normalizeLocation(repoPath), pathKey, resourceId })
        if (!selectRepo.get(repoId, pathKey)) return undefined

        const taskIds = selectTasks.all(resourceId).map(({ id }) => id)
        for (const step of [bindTasks, ...movePlaces]) step.run({ repoId, worktreeId, resourceId })
        deleteFolder.run(resourceId)
        markCatalog('fsResources')
        markCatalog('repos')
        return taskIds
      }),
  }
}
