import { randomUUID } from 'node:crypto'
import { basename, isAbsolute } from 'node:path'
import type { TableContext } from '../table-context.ts'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import { moveNextTo } from '#common/collections/order-keys.ts'
import { createOrderedRows, keysAtEnd } from './ordered-rows.ts'
import type { PendingFsRemovalStore } from './pending-fs-removals.ts'
import type { Changes } from './record-table.ts'
import {
  writeHoldWake,
  type StoredWake,
  type TaskHoldWithBaseline,
  type TaskStatus,
  type WakeBaseline,
} from './task-holds.ts'
import { signInNoticeKind } from '#common/tasks/awaited-sign-in.ts'
import { type TaskHold, type WakeCondition } from '#common/tasks/wake.ts'
import type { TaskNoticeStore } from './task-notices.ts'
import type { StoredTask, TaskRecord, TaskRecords, TaskRecordWithContext } from './task-records.ts'
import type { TaskWorktreeStore } from './task-worktrees.ts'

export interface NewTask {
  id?: string
  name: string
  prompt: string
  projectId?: string | null
  worktrees?: { repoId: string; worktreeId: string; branch: string | null }[]
}

/** Members of a task that can be changed directly. */
export type TaskUpdates = Changes<
  Pick<
    StoredTask,
    | 'name'
    | 'prompt'
    | 'projectId'
    | 'folderPath'
    | 'archiveSuggestionDismissedAt'
    | 'hasLaunchSession'
    | 'hasHadSession'
    | 'starred'
    | 'contextContent'
  >
>

export type NewTaskHold = TaskHold & WakeBaseline & { sessionId?: string | null }

export interface TaskStore {
  getTask(id: string): TaskRecordWithContext | undefined
  /** @uncalled */
  getTasks(ids: string[]): TaskRecordWithContext[]
  /** The task without the texts that are for agents only. */
  getTaskSummary(id: string): TaskRecord | undefined
  getTaskSummaries(ids: string[]): TaskRecord[]
  /**
   * All tasks with those of the archive, which may be a hundred times as many. Only for something that a person asks
   * for once.
   */
  listTaskSummaries(): TaskRecord[]
  listOpenTaskSummaries(): TaskRecord[]
  /** The tasks that pages have loaded: see `currentTaskIds`. */
  listCurrentTaskSummaries(): TaskRecord[]
  /** The archived tasks, the latest first. */
  listArchivedTaskNames(order: 'updated' | 'created'): { id: string; name: string }[]
  countArchivedTasks(): number
  /** The task alone, without what belongs to it. */
  getTaskRow(id: string): (StoredTask & Pick<TaskRecord, 'hold'>) | undefined
  getTaskName(id: string): string | undefined
  /** The first of the ids that belongs to no task. */
  findMissingTaskId(ids: string[]): string | undefined

  createTask(task: NewTask): TaskRecordWithContext
  updateTask(id: string, updates: TaskUpdates): TaskRecordWithContext | undefined
  /** Creates a task with a given id, or updates the one that has it. */
  upsertTask(task: NewTask & { id: string }): TaskRecordWithContext
  renameTask(id: string, name: string): TaskRecordWithContext | undefined
  /** @uncalled */
  reorderTask(id: string, anchor: OrderAnchor): void
  clearTaskLaunchSession(id: string): void
  /** Deletes a task and what only it had. Its own folder is noted for removal from the disk. */
  deleteTask(id: string): void

  /** Changes a task's status. `hold` is used for a task on hold only. */
  setTaskStatus(id: string, status: TaskStatus, hold?: NewTaskHold): TaskRecordWithContext | undefined
  archiveTask(id: string): TaskRecordWithContext | undefined
  getTaskHold(id: string): TaskHoldWithBaseline | null
  listWakeHolds(): ({ taskId: string } & StoredWake)[]
  /** Stores what the task's hold has seen since it was set. Nobody is told, because the task looks the same. */
  setTaskHoldWake(id: string, wake: WakeCondition, baseline: WakeBaseline): void

  countActiveTasks(): number
  listTaskFolderPaths(): string[]
  /** Folders of tasks that may lie at the path: theirs end like it, whatever the case of letters. */
  findTaskFolderPaths(path: string): string[]
  listTaskIdsWithLaunchSession(): string[]
  /** The archived tasks; with `changedSince`, only those that have changed since that time in ISO form. */
  getArchivedTaskIds(changedSince?: string): string[]
  /** All tasks that aren't archived. */
  getLiveTaskIds(): string[]
}

interface Neighbours {
  records: TaskRecords
  notices: TaskNoticeStore
  worktrees: TaskWorktreeStore
  removals: PendingFsRemovalStore
}

/**
 * A query for the tasks that pages load: the open ones, and the latest of the archive, since somebody who has just
 * archived a task expects to find it at once.
 */
export const currentTaskIds = `
  SELECT id FROM tasks WHERE status <> 'archived' UNION ALL
  SELECT id FROM (SELECT id FROM tasks WHERE status = 'archived' ORDER BY archived_at DESC, id DESC LIMIT 100)`

/** Members whose change counts as work on the task. The others only say how it is shown or where it is. */
const contentMembers = ['name', 'prompt', 'projectId', 'contextContent'] as const

export function createTasksStore(
  { db, transaction, markCatalog, watchTaskRows, quietly }: TableContext,
  { records, notices, worktrees, removals }: Neighbours,
): TaskStore {
  const { rows } = records
  const selectOne = rows.select('WHERE id = ?')
  const selectSome = rows.select('WHERE id IN (SELECT value FROM json_each(?)) ORDER BY created_at, id')
  const selectAll = rows.select('ORDER BY created_at, id')
  const selectOpen = rows.select(`WHERE status <> 'archived' ORDER BY created_at, id`)
  const selectCurrent = rows.select(`WHERE id IN (${currentTaskIds}) ORDER BY created_at, id`)
  const selectArchivedNames = (column: string) =>
    db.prepare<{ id: string; name: string }>(
      `SELECT id, name FROM tasks WHERE status = 'archived' ORDER BY ${column} DESC, id`,
    )
  const archivedNames = { updated: selectArchivedNames('updated_at'), created: selectArchivedNames('created_at') }
  // Only the first condition says that the archive can be left out.
  const selectHeld = rows.select(`
    WHERE status <> 'archived' AND status = 'on-hold' AND hold_wake IS NOT NULL ORDER BY hold_set_at, id`)
  const selectName = db.prepare<{ name: string }>('SELECT name FROM tasks WHERE id = ?')
  const selectIds = (condition: string) =>
    db.prepare<{ id: string }>(`SELECT id FROM tasks WHERE ${condition} ORDER BY created_at, id`)
  const selectLaunching = selectIds('has_launch_session = 1')
  // In an order that an index has.
  const selectArchived = db.prepare<{ id: string }>(
    `SELECT id FROM tasks WHERE status = 'archived' ORDER BY archived_at DESC, id DESC`,
  )
  const selectChanged = db.prepare<{ id: string }>(
    `SELECT id FROM tasks WHERE +status = 'archived' AND updated_at > ? ORDER BY updated_at DESC, id DESC`,
  )
  const selectLive = selectIds(`status <> 'archived'`)
  const selectUnordered = db.prepare<{ id: string }>(`
    SELECT id FROM tasks WHERE manual_order IS NULL AND status <> 'archived' ORDER BY created_at DESC, id DESC`)
  const selectFolders = db.prepare<{ path: string }>(
    'SELECT folder_path AS path FROM tasks WHERE folder_path IS NOT NULL ORDER BY created_at, id',
  )
  const findFolders = db.prepare<{ path: string }>(`
    SELECT folder_path AS path FROM tasks
    WHERE folder_path IS NOT NULL AND substr(folder_path, -36) = substr(?, -36) COLLATE NOCASE`)
  const countArchived = db.prepare<{ count: number }>(`SELECT count(*) AS count FROM tasks WHERE status = 'archived'`)
  const countActive = db.prepare<{ count: number }>(
    `SELECT count(*) AS count FROM tasks WHERE status <> 'archived' AND status = 'active'`,
  )
  const writeStatus = db.prepare(`
    UPDATE tasks SET
      hold_source = :source, hold_set_at = :setAt, hold_kind = :kind, hold_wake = :wake, hold_session_id = :sessionId,
      archived_at = iif(:status = 'archived', iif(status = 'archived', coalesce(archived_at, :now), :now), NULL),
      status = :status, updated_at = :now
    WHERE id = :id`)
  const setWake = db.prepare(`UPDATE tasks SET hold_wake = ? WHERE id = ? AND status = 'on-hold'`)
  const order = createOrderedRows(db, { table: 'tasks', keyColumn: 'manual_order' })()

  const selectResources = db.prepare<{ id: string }>(
    'SELECT resource_id AS id FROM task_fs_resources WHERE task_id = ?',
  )
  const deleteOne = db.prepare('DELETE FROM tasks WHERE id = ?')
  const selectLinks = db.prepare<{ id: string }>('SELECT link_id AS id FROM task_links WHERE task_id = ?')
  const sweepLinks = db.prepare(`
    DELETE FROM links WHERE id IN (SELECT value FROM json_each(?)) AND id NOT IN (SELECT link_id FROM task_links)`)
  const selectOwned = db.prepare('SELECT 1 FROM fs_resources WHERE owner_task_id = ?')
  // A folder that the user has in the catalog stays there. A file is in it for the sake of tasks only.
  const deleteFiles = db.prepare(`
    DELETE FROM fs_resources WHERE id IN (SELECT value FROM json_each(?)) AND kind = 'file'
      AND id NOT IN (SELECT resource_id FROM task_fs_resources)`)

  watchTaskRows({
    table: 'tasks',
    ignored: ['context_content', 'hold_session_id'],
    taskIds: (row) => `SELECT ${row}.id`,
  })

  const find = (id: string) => {
    const row = selectOne.get(id)
    return row && records.loadWithContext([row])[0]
  }

  /**
   * Changes a task's status. This is the only place that does, because what belongs to the old status must go with it.
   */
  function writeTaskStatus(id: string, status: TaskStatus, hold: NewTaskHold | undefined, now: string) {
    const held = status === 'on-hold' ? hold : undefined
    writeStatus.run({
      id,
      status,
      now,
      source: held?.source ?? null,
      setAt: held?.setAt ?? null,
      kind: held?.kind ?? null,
      wake: held?.wake ? writeHoldWake({ ...held, wake: held.wake }) : null,
      sessionId: held?.sessionId ?? null,
    })
  }

  const setTaskStatus: TaskStore['setTaskStatus'] = (id, status, hold) =>
    transaction(() => {
      writeTaskStatus(id, status, hold, new Date().toISOString())
      if (status !== 'active') notices.clearTaskNotices(id)
      return find(id)
    })

  const createTask = ({ id = randomUUID(), name, prompt, projectId = null, worktrees: places = [] }: NewTask) =>
    transaction(() => {
      const now = new Date().toISOString()
      if (!rows.insert({ id, name, prompt, projectId, createdAt: now, updatedAt: now })) {
        throw new Error(`There is a task ${id} already`)
      }
      for (const { repoId, worktreeId, branch } of places) worktrees.addTaskWorktree(id, repoId, worktreeId, branch)
      return find(id)!
    })

  function updateTask(id: string, updates: TaskUpdates) {
    const isWork = contentMembers.some((member) => updates[member] !== undefined)
    rows.update({ id }, { ...updates, ...(isWork && { updatedAt: new Date().toISOString() }) })
    return find(id)
  }

  return {
    getTask: find,
    getTasks: (ids) => records.loadWithContext(selectSome.all(JSON.stringify(ids))),
    getTaskSummary(id) {
      const row = selectOne.get(id)
      return row && records.load([row])[0]
    },
    getTaskSummaries: (ids) => records.load(selectSome.all(JSON.stringify(ids))),
    listTaskSummaries: () => records.loadAll(selectAll.all()),
    listOpenTaskSummaries: () => records.load(selectOpen.all()),
    listCurrentTaskSummaries: () => records.load(selectCurrent.all()),
    listArchivedTaskNames: (order) => archivedNames[order].all(),
    countArchivedTasks: () => countArchived.get()!.count,
    getTaskRow(id) {
      const row = selectOne.get(id)
      return row && { ...row, hold: records.toHold(row) }
    },
    getTaskName: (id) => selectName.get(id)?.name,
    findMissingTaskId: (ids) => ids.find((id) => selectName.get(id) === undefined),

    createTask,
    updateTask,
    upsertTask: (task) =>
      transaction(() => {
        const { id, name, prompt, projectId } = task
        return selectName.get(id) ? updateTask(id, { name, prompt, projectId })! : createTask(task)
      }),
    renameTask: (id, name) => updateTask(id, { name }),
    reorderTask: (id, anchor) =>
      transaction(() => {
        const unordered = selectUnordered.all()
        const keys = keysAtEnd(order, unordered.length)
        for (const [index, task] of unordered.entries()) order.setKey(task.id, keys[index]!)
        for (const [moved, key] of moveNextTo(order, [id], anchor)) order.setKey(moved, key)
      }),
    clearTaskLaunchSession: (id) =>
      transaction(() => {
        rows.update({ id }, { hasLaunchSession: false })
        notices.clearTaskNotices(id, signInNoticeKind)
      }),
    deleteTask(id) {
      transaction(() => {
        const resources = selectResources.all(id).map((resource) => resource.id)
        const links = selectLinks.all(id).map((link) => link.id)
        // The task's own files go or are released with its row.
        const hadFiles = selectOwned.get(id) !== undefined
        const folderPath = selectOne.get(id)?.folderPath
        const deleted = deleteOne.run(id).changes > 0
        sweepLinks.run(JSON.stringify(links))
        if (deleteFiles.run(JSON.stringify(resources)).changes > 0 || hadFiles) markCatalog('fsResources')
        // Any other folder is the user's own.
        if (deleted && folderPath && isAbsolute(folderPath) && basename(folderPath) === id) {
          removals.recordPendingFsRemoval({ path: folderPath, ownerKind: 'task', ownerId: id })
        }
      })
    },

    setTaskStatus,
    archiveTask: (id) => setTaskStatus(id, 'archived'),
    getTaskHold(id) {
      const row = selectOne.get(id)
      const hold = row && records.toHold(row)
      return hold ? { ...hold, sessionId: row.holdSessionId, ...records.readWake(row) } : null
    },
    listWakeHolds: () =>
      selectHeld.all().flatMap((row) => {
        const stored = records.readWake(row)
        return stored ? [{ taskId: row.id, ...stored }] : []
      }),
    setTaskHoldWake: (id, wake, baseline) => quietly(() => void setWake.run(writeHoldWake({ wake, ...baseline }), id)),

    countActiveTasks: () => countActive.get()!.count,
    findTaskFolderPaths: (path) => findFolders.all(path).map(({ path }) => path),
    listTaskFolderPaths: () => selectFolders.all().map(({ path }) => path),
    listTaskIdsWithLaunchSession: () => selectLaunching.all().map(({ id }) => id),
    getArchivedTaskIds: (since = '') => (since ? selectChanged.all(since) : selectArchived.all()).map(({ id }) => id),
    getLiveTaskIds: () => selectLive.all().map(({ id }) => id),
  }
}
