/*
 * Keeps named projects and the repositories that belong to them. Reads gather a project's
 * repositories into a JSON array within the same query, and `toProject` unpacks it. Writes mark
 * the catalog's projects as changed when a row was affected, and those that return a project read
 * it back from the database.
 */
import type { Project } from '#common/tasks/organising.ts'
import { randomUUID } from 'node:crypto'
import type { TableContext } from '../table-context.ts'

export interface ProjectStore {
  listProjects(): Project[]
  getProject(id: string): Project | undefined
  /** Repositories that the catalog does not have are left out. */
  createProject(name: string, repoIds: string[]): Project
  updateProject(id: string, patch: { name?: string }): Project | undefined
  setProjectRepoMembership(id: string, repoId: string, member: boolean): Project | undefined
  deleteProject(id: string): void
}

type Row = Omit<Project, 'repos'> & { repoIds: string }

export function createProjectStore({ db, transaction, markCatalog }: TableContext): ProjectStore {
  // `json_group_array` gives `[]` rather than NULL for a project without repositories, so the
  // result can be parsed without a check.
  const selection = `
    SELECT id, name, created_at AS createdAt, (
      SELECT json_group_array(repo_id ORDER BY added_at, rowid) FROM project_repos WHERE project_id = projects.id
    ) AS repoIds FROM projects`
  const selectAll = db.prepare<Row>(`${selection} ORDER BY created_at, rowid`)
  const selectOne = db.prepare<Row>(`${selection} WHERE id = ?`)
  const insert = db.prepare('INSERT INTO projects (id, name, created_at) VALUES (?, ?, ?)')
  const rename = db.prepare('UPDATE projects SET name = ? WHERE id = ?')
  const deleteOne = db.prepare('DELETE FROM projects WHERE id = ?')
  // Selecting from both tables yields no row if the project or the repository is unknown, so
  // nothing is inserted and no error arises. A repository that is already a member is skipped as
  // well.
  const addRepo = db.prepare(`
    INSERT INTO project_repos (project_id, repo_id, added_at)
    SELECT projects.id, repos.id, ? FROM projects, repos WHERE projects.id = ? AND repos.id = ? ON CONFLICT DO NOTHING`)
  const removeRepo = db.prepare('DELETE FROM project_repos WHERE project_id = ? AND repo_id = ?')

  const toProject = ({ repoIds, ...project }: Row): Project => ({
    ...project,
    repos: (JSON.parse(repoIds) as string[]).map((id) => ({ id })),
  })

  function getProject(id: string): Project | undefined {
    const row = selectOne.get(id)
    return row && toProject(row)
  }

  return {
    listProjects: () => selectAll.all().map(toProject),
    getProject,
    createProject: (name, repoIds) =>
      transaction(() => {
        const id = randomUUID()
        const now = new Date().toISOString()
        insert.run(id, name, now)
        // All members share one `added_at`, so rowid keeps them in the order given. For `['b',
        // 'x', 'b', 'a']` with `x` unknown, the project lists `b`, then `a`.
        for (const repoId of repoIds) addRepo.run(now, id, repoId)
        markCatalog('projects')
        return getProject(id)!
      }),
    updateProject(id, { name }) {
      // SQLite counts a matched row as changed even when the name is the same, so that also marks
      // the catalog.
      if (name !== undefined && rename.run(name, id).changes > 0) markCatalog('projects')
      return getProject(id)
    },
    setProjectRepoMembership(id, repoId, member) {
      // Adding a present member or removing an absent one changes no row and so leaves the catalog
      // unmarked.
      const { changes } = member ? addRepo.run(new Date().toISOString(), id, repoId) : removeRepo.run(id, repoId)
      if (changes > 0) markCatalog('projects')
      return getProject(id)
    },
    deleteProject(id) {
      if (deleteOne.run(id).changes > 0) markCatalog('projects')
    },
  }
}
