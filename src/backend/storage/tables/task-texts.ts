import type { TableContext } from '../table-context.ts'

/** Kinds of text in which tasks are searched. Conversations have an index of their own. */
export type TaskTextSource = 'name' | 'notes' | 'files' | 'links'

export interface TaskTextStore {
  /** The ids of all tasks, the latest updated first. */
  listTaskIdsByUpdate(): string[]
  /** The texts of these tasks in which a search looks for its words. */
  listTaskTexts(taskIds: readonly string[], source: TaskTextSource): { taskId: string; text: string | null }[]
}

export function createTaskTextStore({ db }: TableContext): TaskTextStore {
  const selectIds = db.prepare<{ id: string }>('SELECT id FROM tasks ORDER BY updated_at DESC, id')
  const asked = 'IN (SELECT value FROM json_each(?1))'
  const ownFiles = `FROM task_files WHERE task_id ${asked} AND deleted_at IS NULL AND binding_state IS NULL`
  const texts = {
    name: `SELECT id AS taskId, name AS text FROM tasks WHERE id ${asked}`,
    notes: `SELECT task_id AS taskId, concat_ws(char(10), title, content) AS text ${ownFiles} AND kind = 'markdown'`,
    files: `SELECT task_id AS taskId, coalesce(title, filename) AS text ${ownFiles} AND kind <> 'markdown'
      UNION ALL SELECT task_id, name FROM task_fs_resources JOIN fs_resources ON fs_resources.id = resource_id
      WHERE task_id ${asked} AND kind = 'file' AND binding_state IS NOT 'removing'`,
    links: `SELECT task_id AS taskId, concat_ws(char(10), url, identifier, moved_to_identifier, title, label) AS text
      FROM task_links JOIN links ON links.id = link_id WHERE task_id ${asked} AND binding_state IS NOT 'removing'`,
  }
  const prepare = (sql: string) => db.prepare<{ taskId: string; text: string | null }>(sql)
  const select = {
    name: prepare(texts.name),
    notes: prepare(texts.notes),
    files: prepare(texts.files),
    links: prepare(texts.links),
  }
  return {
    listTaskIdsByUpdate: () => selectIds.all().map(({ id }) => id),
    listTaskTexts: (taskIds, source) => select[source].all(JSON.stringify(taskIds)),
  }
}
