import type { TableContext } from '../table-context.ts'

export interface RenamedBranchStore {
  /**
   * The branch names that are stored for worktrees, tasks and planned places of the repository: all, or those among
   * `among`.
   */
  listStoredBranches(repoId: string, among?: readonly string[]): string[]
  /**
   * Renames a branch in what is stored. Git only reports the new name for branches that are checked out; what was
   * removed, or was only planned, would be looked for under the old one.
   */
  renameStoredBranch(repoId: string, from: string, to: string): void
}

export function createRenamedBranchStore({ db, transaction }: TableContext): RenamedBranchStore {
  const plannedFields = ['$.branchName', '$.baseBranch']
  const places = [
    ['branch', 'worktrees'],
    ['base', 'worktrees'],
    ['branch', 'task_worktrees'],
    ...plannedFields.map((field) => [`json_extract(config, '${field}')`, 'task_planned_places']),
  ]
  const select = (condition: (name: string) => string) =>
    db.prepare<{ name: string }>(
      places
        .map(([name, table]) => `SELECT ${name} AS name FROM ${table} WHERE repo_id = ?1 AND ${condition(name!)}`)
        .join(' UNION '),
    )
  const selectAll = select((name) => `${name} IS NOT NULL`)
  const selectSome = select((name) => `${name} IN (SELECT value FROM json_each(?2))`)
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
    listStoredBranches: (repoId, among) =>
      (among ? selectSome.all(repoId, JSON.stringify(among)) : selectAll.all(repoId)).map(({ name }) => name),
    renameStoredBranch: (...names) => transaction(() => updates.forEach((update) => update.run(...names))),
  }
}
