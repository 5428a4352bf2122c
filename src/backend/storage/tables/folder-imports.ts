import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

/** Folders of other agent tools that have become tasks. Deleting a task forgets its folder. */
export interface FolderImportStore {
  findFolderImport(folder: string): { id: string; name: string } | undefined
  /** Notes a folder's task. Fails when the folder belongs to another one. */
  recordFolderImport(folder: string, taskId: string): void
}

export function createFolderImportStore({ db }: TableContext): FolderImportStore {
  const select = db.prepare<{ id: string; name: string }>(`
    SELECT tasks.id, tasks.name FROM task_folder_imports JOIN tasks ON tasks.id = task_id WHERE location_key = ?`)
  const insert = db.prepare('INSERT INTO task_folder_imports (location_key, task_id) VALUES (?, ?)')
  return {
    findFolderImport: (folder) => select.get(locationKey(folder)),
    recordFolderImport: (folder, taskId) => void insert.run(locationKey(folder), taskId),
  }
}
