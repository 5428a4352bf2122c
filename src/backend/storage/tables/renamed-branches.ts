import type { TableContext } from '../table-context.ts'

export interface RenamedBranchStore {
  /** The names of branches that worktrees, tasks and planned places of the repository keep. */
  listStoredBranches(repoId: string): string[]
  /** Git lists what is checked out now. What is gone, or was only planned, would be looked for under the old name. */
  renameStoredBranch(repoId: string, from: string, to: string): void
}

export function createRenamedBranchStore({ db, transaction }: TableContext): RenamedBranchStore {
  const plannedFields = ['$.branchName', '$.baseBranch']
  const select = db.prepare<{ name: string | null }>(`
    SELECT branch AS name FROM worktrees WHERE repo_id = ?1 UNION SELECT base FROM worktrees WHERE repo_id = ?1
    UNION SELECT branch FROM task_worktrees WHERE repo_id = ?1
    ${plannedFields.map((field) => `UNION SELECT json_extract(config, '${field}') FROM task_planned_places WHERE repo_id = ?1`).join('\n')}`)
  const updates = [
    'UPDATE worktrees SET base = ?3 WHERE repo_id = ?1 AND base = ?2',
    'UPDATE worktrees SET branch = ?3 WHERE repo_id = ?1 AND branch = ?2 AND gone_at IS NOT NULL',
    'UPDATE task_worktrees SET branch = ?3 WHERE repo_id = ?1 AND branch = ?2',
    ...plannedFields.map(
      (field) => `UPDATE task_planned_places SET config = json_set(config, '${field}', ?3)
        WHERE repo_id = ?1 AND json_extract(config, '${field}') = ?2`,
    ),
  ].map((sql) => db.prepare(sql))

  return {
    listStoredBranches: (repoId) => select.all(repoId).flatMap(({ name }) => name ?? []),
    renameStoredBranch: (...names) => transaction(() => updates.forEach((update) => update.run(...names))),
  }
}
