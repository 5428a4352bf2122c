import { basename, dirname, isAbsolute, join } from 'node:path'
import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

/** The kind of owner of a file or folder that is to be removed. Any other word names a resource of the catalogue. */
export type FsRemovalOwnerKind = 'task' | 'session' | 'upload' | (string & {})

export interface PendingFsRemoval {
  path: string
  ownerKind: FsRemovalOwnerKind
  ownerId: string
}

/** Files and folders that wait to be removed from the disk, so that an interrupted removal is finished later. */
export interface PendingFsRemovalStore {
  /** Identifies this profile, so that its folders can be told from those of others. @uncalled */
  profileStamp(): string
  recordPendingFsRemoval(removal: PendingFsRemoval): void
  getPendingFsRemoval(path: string): PendingFsRemoval | undefined
  listPendingFsRemovals(): PendingFsRemoval[]
  clearPendingFsRemoval(path: string): void
  /** Whether the owner still exists, and so still needs the files. */
  pendingFsRemovalOwnerExists(ownerKind: FsRemovalOwnerKind, ownerId: string): boolean
  /**
   * Every path that a repository, worktree, resource or session still uses. With `folder`, only paths that begin with
   * it.
   */
  listPathsHeldByCatalog(folder?: string): string[]
  /** Notes the folder of an uploaded file for removal, if it lies in the task's own folder. Other files stay. */
  recordUploadFolderRemoval(ownerId: string, taskId: string, filePath: string): void
}

const uuid = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

export function createPendingFsRemovalStore({ db }: TableContext): PendingFsRemovalStore {
  const selectStamp = db.prepare<{ stamp: string }>('SELECT stamp FROM profile_stamp')
  const save = db.prepare(`
    INSERT INTO pending_fs_removals (path, owner_kind, owner_id, recorded_at) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET
    owner_kind = excluded.owner_kind, owner_id = excluded.owner_id, recorded_at = excluded.recorded_at`)
  const selection = 'SELECT path, owner_kind AS ownerKind, owner_id AS ownerId FROM pending_fs_removals'
  const selectOne = db.prepare<PendingFsRemoval>(`${selection} WHERE path = ?`)
  const selectAll = db.prepare<PendingFsRemoval>(`${selection} ORDER BY recorded_at, path`)
  const deleteOne = db.prepare('DELETE FROM pending_fs_removals WHERE path = ?')
  const selectTask = db.prepare('SELECT 1 FROM tasks WHERE id = ?')
  const selectSession = db.prepare('SELECT 1 FROM session_metadata WHERE id = ?')
  const selectResource = db.prepare('SELECT 1 FROM fs_resources WHERE id = ?')
  const selectTaskFolder = db.prepare<{ path: string | null }>('SELECT folder_path AS path FROM tasks WHERE id = ?')
  const heldPaths = [
    ['path', 'repos'],
    ['path', 'worktrees'],
    ['path', 'fs_resources'],
    ['worktree_path', 'session_metadata'],
    ['home_path', 'session_metadata'],
  ].map(([column, table]) => {
    const spelled = `${column} COLLATE NOCASE`
    return `SELECT ${column} AS path FROM ${table} WHERE ${spelled} >= ?1 AND ${spelled} < ?2 AND ${column} <> ''`
  })
  const selectHeldPaths = db.prepare<{ path: string }>(heldPaths.join(' UNION '))

  const recordPendingFsRemoval = ({ path, ownerKind, ownerId }: PendingFsRemoval) =>
    void save.run(path, ownerKind, ownerId, new Date().toISOString())

  return {
    profileStamp: () => selectStamp.get()!.stamp,
    recordPendingFsRemoval,
    getPendingFsRemoval: (path) => selectOne.get(path),
    listPendingFsRemovals: () => selectAll.all(),
    clearPendingFsRemoval: (path) => void deleteOne.run(path),
    pendingFsRemovalOwnerExists(ownerKind, ownerId) {
      const selectOwner = ownerKind === 'task' ? selectTask : ownerKind === 'session' ? selectSession : selectResource
      return selectOwner.get(ownerId) !== undefined
    },
    listPathsHeldByCatalog(folder = '') {
      // The database knows the case of ASCII letters alone, and nothing of the two separators of Windows.
      const start = /^[\x20-\x7e]+$/.test(folder) && !folder.includes('\\') ? folder : ''
      return selectHeldPaths.all(start, `${start}\u{10ffff}`).map(({ path }) => path)
    },
    recordUploadFolderRemoval(ownerId, taskId, filePath) {
      const uploadFolder = dirname(filePath)
      const taskFolder = selectTaskFolder.get(taskId)?.path
      if (!taskFolder || !isAbsolute(filePath) || !uuid.test(basename(uploadFolder))) return
      if (locationKey(dirname(uploadFolder)) !== locationKey(join(taskFolder, 'attachments'))) return
      recordPendingFsRemoval({ path: uploadFolder, ownerKind: 'upload', ownerId })
    },
  }
}
