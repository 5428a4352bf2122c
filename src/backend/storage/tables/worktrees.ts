import { dirname } from 'node:path'
import type { TableContext } from '../table-context.ts'
import { locationKey, normalizeLocation } from './location-keys.ts'
import { createRecordTable, flag, nullable, oneOf, text } from './record-table.ts'

/** A worktree of a known repository. Its record stays after the worktree is gone, so that it can be created again. */
export interface Worktree {
  id: string
  repoId: string
  path: string | null
  /** The branch; null on a detached head. */
  branch: string | null
  head: string | null
  isMain: boolean
  /** The branch from which it was started. */
  base: string | null
  /** Who created it; null when it existed before Orvane knew it. */
  createdBy: 'user' | 'agent' | null
  /** The session that created it. */
  sessionId: string | null
  /** When it was found missing on the disk. */
  goneAt: string | null
  /** When Orvane removed it to free space. It is gone then, too. */
  reclaimedAt: string | null
  /** When the person brought it back. It is never removed to free space from then on. */
  recreatedAt: string | null
  /**
   * The id of its git directory in the file system, by which it is found again after it was moved. Null until discovery
   * has seen it.
   */
  gitDirId: string | null
}

export type FoundWorktree = Omit<Worktree, 'goneAt' | 'reclaimedAt' | 'recreatedAt' | 'gitDirId'> & {
  gitDirId?: string | null | undefined
}

export interface WorktreeStore {
  getWorktree(id: string): Worktree | undefined
  /** The worktrees of one repository, or all. Most of them are gone: there is one for each task of many years. */
  listWorktrees(repoId?: string): Worktree[]
  /** The worktrees that aren't known to be gone. */
  listLiveWorktrees(repoId?: string): Worktree[]
  /** The worktrees whose folder contains the path, or did, the innermost first. */
  findWorktreesAround(path: string): Worktree[]
  /** The worktree whose folder the path is, or was. */
  findWorktreeAt(path: string): Worktree | undefined
  /** The branches of all worktrees in the repository that tasks have or had. */
  listBranchesOfTasks(repoId: string): string[]
  /** Records a worktree as it was found on the disk. The first record of who created it stays. */
  upsertWorktree(worktree: FoundWorktree): void
  /**
   * Forgets where a worktree came from, because another one lies at its path now. On the same branch, the base stays.
   */
  forgetWorktreeOrigin(id: string, branch: string | null): void
  /** Notes that a worktree is gone. False when that is known already, or the worktree isn't. */
  markWorktreeGone(id: string): boolean
  clearWorktreeGone(id: string): void
  markWorktreeReclaimed(id: string): void
  /** Notes that the person has brought a worktree back. */
  markWorktreeRecreated(id: string): void
  /** Notes that Orvane has created a worktree again that it had removed to free space. It may be removed again. */
  markWorktreeRestored(id: string): void
  /** How many worktrees on the disk are bound to a task that isn't archived. */
  countActiveWorktrees(): number
  /** The ids of the worktrees that `countActiveWorktrees` counts. */
  listActiveWorktreeIds(): Set<string>
}

export function createWorktreeStore(context: TableContext): WorktreeStore {
  const { db, watchTaskRows } = context
  const worktrees = createRecordTable<Worktree>(
    context,
    'worktrees',
    {
      id: text,
      repoId: text,
      path: nullable(text),
      branch: nullable(text),
      head: nullable(text),
      isMain: flag,
      base: nullable(text),
      createdBy: nullable(oneOf('user', 'agent')),
      sessionId: nullable(text),
      goneAt: nullable(text),
      reclaimedAt: nullable(text),
      recreatedAt: nullable(text),
      gitDirId: nullable(text),
    },
    ['id'],
  )
  const selectOne = worktrees.select('WHERE id = ?')
  const selectAll = worktrees.select('ORDER BY added_at, rowid')
  const selectOfRepo = worktrees.select('WHERE repo_id = ? ORDER BY added_at, rowid')
  const selectLive = worktrees.select('WHERE gone_at IS NULL ORDER BY added_at, rowid')
  const selectLiveOfRepo = worktrees.select('WHERE gone_at IS NULL AND repo_id = ? ORDER BY added_at, rowid')
  const selectAt = worktrees.select(
    'WHERE path COLLATE NOCASE IN (SELECT value FROM json_each(?)) ORDER BY length(path) DESC, gone_at IS NOT NULL, added_at DESC',
  )
  const selectBranches = db.prepare<{ branch: string }>(`
    SELECT DISTINCT worktrees.branch FROM worktrees JOIN task_worktrees ON worktree_id = id
    WHERE worktrees.repo_id = ? AND worktrees.branch IS NOT NULL`)
  const upsert = db.prepare(`
    INSERT INTO worktrees (id, repo_id, path, branch, head, is_main, base, created_by, session_id, git_dir_id, added_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET
      repo_id = excluded.repo_id, path = coalesce(excluded.path, path), branch = excluded.branch, head = excluded.head,
      is_main = excluded.is_main, base = coalesce(excluded.base, base),
      session_id = iif(created_by IS NULL, excluded.session_id, session_id),
      created_by = coalesce(created_by, excluded.created_by), git_dir_id = coalesce(excluded.git_dir_id, git_dir_id),
      gone_at = NULL, reclaimed_at = NULL`)
  const forgetOrigin = db.prepare(`
    UPDATE worktrees SET base = iif(branch = ?, base, NULL), created_by = NULL, session_id = NULL, git_dir_id = NULL
    WHERE id = ?`)
  const markGone = db.prepare('UPDATE worktrees SET gone_at = ? WHERE id = ? AND gone_at IS NULL')
  const markReclaimed = db.prepare(
    'UPDATE worktrees SET reclaimed_at = ?1, gone_at = coalesce(gone_at, ?1) WHERE id = ?2',
  )
  const active = `
    FROM task_worktrees AS bound
    JOIN tasks ON tasks.id = bound.task_id AND tasks.status <> 'archived'
    JOIN worktrees ON worktrees.id = bound.worktree_id AND worktrees.gone_at IS NULL`
  const countActive = db.prepare<{ count: number }>(`SELECT count(DISTINCT bound.worktree_id) AS count ${active}`)
  const selectActive = db.prepare<{ id: string }>(`SELECT DISTINCT bound.worktree_id AS id ${active}`)

  watchTaskRows({
    table: 'worktrees',
    watched: ['gone_at', 'branch'],
    taskIds: (row) => `SELECT task_id FROM main.task_worktrees WHERE worktree_id = ${row}.id`,
    updatesOnly: true,
  })

  const now = () => new Date().toISOString()

  function findWorktreesAround(path: string): Worktree[] {
    const folders = foldersAround(path)
    const keys = new Set(folders.map((folder) => locationKey(folder)))
    return selectAt.all(JSON.stringify(folders)).filter((worktree) => keys.has(locationKey(worktree.path!)))
  }

  return {
    getWorktree: (id) => selectOne.get(id),
    listWorktrees: (repoId) => (repoId === undefined ? selectAll.all() : selectOfRepo.all(repoId)),
    listLiveWorktrees: (repoId) => (repoId === undefined ? selectLive.all() : selectLiveOfRepo.all(repoId)),
    findWorktreesAround,
    findWorktreeAt(path) {
      const [innermost] = findWorktreesAround(path)
      return innermost && locationKey(innermost.path!) === locationKey(path) ? innermost : undefined
    },
    listBranchesOfTasks: (repoId) => selectBranches.all(repoId).map(({ branch }) => branch),
    upsertWorktree({ id, repoId, path, branch, head, isMain, base, createdBy, sessionId, gitDirId = null }) {
      upsert.run(id, repoId, path, branch, head, isMain ? 1 : 0, base, createdBy, sessionId, gitDirId, now())
    },
    forgetWorktreeOrigin: (id, branch) => void forgetOrigin.run(branch, id),
    markWorktreeGone: (id) => markGone.run(now(), id).changes > 0,
    clearWorktreeGone: (id) => void worktrees.update({ id }, { goneAt: null }),
    markWorktreeReclaimed: (id) => void markReclaimed.run(now(), id),
    markWorktreeRecreated: (id) => void worktrees.update({ id }, { recreatedAt: now(), reclaimedAt: null }),
    markWorktreeRestored: (id) => void worktrees.update({ id }, { goneAt: null, reclaimedAt: null }),
    countActiveWorktrees: () => countActive.get()!.count,
    listActiveWorktreeIds: () => new Set(selectActive.all().map(({ id }) => id)),
  }
}

/** The path and every folder that contains it. */
function foldersAround(path: string): string[] {
  const folders = [normalizeLocation(path)]
  for (let folder = dirname(folders[0]!); folder !== folders.at(-1); folder = dirname(folder)) folders.push(folder)
  return folders
}
