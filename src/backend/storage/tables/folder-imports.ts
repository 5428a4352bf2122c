import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

/** Which folders of other agent tools have become tasks. The mark goes with its task. */
export interface FolderImportStore {
  findFolderImport(folder: string): { id: string; name: string } | undefined
  /** Fails when another task has the folder. */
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
