import { dirname } from 'node:path'
import type { TableContext } from '../table-context.ts'
import { locationKey, normalizeLocation } from './location-keys.ts'
import { createRecordTable, flag, nullable, oneOf, text } from './record-table.ts'

/** A worktree of a known repository. It stays known after it has gone, so that it can be made again. */
export interface Worktree {
  id: string
  repoId: string
  path: string | null
  /** Null on a detached head. */
  branch: string | null
  head: string | null
  isMain: boolean
  /** The branch that it was started from. */
  base: string | null
  /** Null when the worktree was there before the system knew it. */
  createdBy: 'user' | 'agent' | null
  /** The session that created it. */
  sessionId: string | null
  /** When it was found gone from disk. */
  goneAt: string | null
  /** When it was removed to free space; then it is gone too. */
  reclaimedAt: string | null
  /** When the user brought it back. Nothing reclaims it from then on. */
  recreatedAt: string | null
  /** Which one it is for the file system, wherever it is moved to. Null before discovery has seen it. */
  gitDirId: string | null
}

export type FoundWorktree = Omit<Worktree, 'goneAt' | 'reclaimedAt' | 'recreatedAt' | 'gitDirId'> & {
  gitDirId?: string | null | undefined
}

export interface WorktreeStore {
  getWorktree(id: string): Worktree | undefined
  /** Of one repository, or all. Most are gone: one for each task of many years. */
  listWorktrees(repoId?: string): Worktree[]
  /** Those that are not known to be gone. */
  listLiveWorktrees(repoId?: string): Worktree[]
  /** Those in whose folder the path lies, or did, the innermost first. */
  findWorktreesAround(path: string): Worktree[]
  /** The one whose folder it is, or was. */
  findWorktreeAt(path: string): Worktree | undefined
  /** The branches of the worktrees that tasks have or had there. */
  listBranchesOfTasks(repoId: string): string[]
  /** Records a worktree as it was found on disk. Who created it first stays known. */
  upsertWorktree(worktree: FoundWorktree): void
  /** Another worktree lies at its path now. On the same branch, it has the same base. */
  forgetWorktreeOrigin(id: string, branch: string | null): void
  /** False when it is gone already or not known. */
  markWorktreeGone(id: string): boolean
  clearWorktreeGone(id: string): void
  markWorktreeReclaimed(id: string): void
  /** The user has it again. */
  markWorktreeRecreated(id: string): void
  /** The system has made a reclaimed worktree again, and may reclaim it again. */
  markWorktreeRestored(id: string): void
  /** Worktrees on disk that a task that is not archived is bound to. */
  countActiveWorktrees(): number
  /** The same, by id. */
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

/** The path itself, and every folder that it lies in. */
function foldersAround(path: string): string[] {
  const folders = [normalizeLocation(path)]
  for (let folder = dirname(folders[0]!); folder !== folders.at(-1); folder = dirname(folder)) folders.push(folder)
  return folders
}
