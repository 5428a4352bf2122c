import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'

/**
 * Settings for the worktree of a planned place. Members that only the code that creates the worktree knows are stored
 * with it.
 */
export type PlannedPlaceConfig = JsonRecord & {
  branchName?: string
  baseBranch?: string
  upstreamRemote?: string
}

/** A repository in which a task will get a worktree that doesn't exist yet. */
export interface PlannedPlace {
  repoId: string
  config: PlannedPlaceConfig
  /** Why the last attempt to create the worktree failed. */
  lastError: string | null
}

export interface PlannedPlaceStore {
  /** The planned places of a task, in all repositories or in one. */
  listTaskPlannedPlaces(taskId: string, repoId?: string): PlannedPlace[]
  /** Plans a place, or replaces the plan for that repository. */
  saveTaskPlannedPlace(taskId: string, repoId: string, config: PlannedPlaceConfig): void
  /** Notes why creating the worktree failed. False when there is no such place. */
  recordTaskPlannedPlaceFailure(taskId: string, repoId: string, error: string, at: string): boolean
  removeTaskPlannedPlace(taskId: string, repoId: string): boolean
}

interface PlaceRow {
  taskId: string
  repoId: string
  config: string
  lastError: string | null
}

export function createPlannedPlaceReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<PlannedPlace> {
  const readRows = createPerTaskReader<PlaceRow>(
    db,
    'task_id',
    (condition) => `
      SELECT task_id AS taskId, repo_id AS repoId, config, last_error AS lastError
      FROM task_planned_places ${condition} ORDER BY task_id, added_at, rowid`,
  )
  return (tasks) =>
    new Map(
      [...readRows(tasks)]
        .map(([taskId, rows]) => [taskId, rows.flatMap((row) => toPlannedPlace(row) ?? [])] as const)
        .filter(([, places]) => places.length > 0),
    )
}

export function createTaskPlannedPlacesStore(context: TableContext): PlannedPlaceStore {
  const { db, watchTaskRows } = context
  const readPlaces = createPlannedPlaceReader(context)
  const save = db.prepare(`
    INSERT INTO task_planned_places (task_id, repo_id, config, added_at) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET config = excluded.config, last_error = NULL, last_attempt_at = NULL`)
  const recordFailure = db.prepare(
    'UPDATE task_planned_places SET last_error = ?, last_attempt_at = ? WHERE task_id = ? AND repo_id = ?',
  )
  const remove = db.prepare('DELETE FROM task_planned_places WHERE task_id = ? AND repo_id = ?')

  watchTaskRows({
    table: 'task_planned_places',
    watched: ['config', 'last_error'],
    taskIds: (row) => `SELECT ${row}.task_id`,
  })

  return {
    listTaskPlannedPlaces(taskId, repoId) {
      const places = readPlaces([taskId]).get(taskId) ?? []
      return repoId === undefined ? places : places.filter((place) => place.repoId === repoId)
    },
    saveTaskPlannedPlace: (taskId, repoId, config) =>
      void save.run(taskId, repoId, JSON.stringify(config), new Date().toISOString()),
    recordTaskPlannedPlaceFailure: (taskId, repoId, error, at) =>
      recordFailure.run(error, at, taskId, repoId).changes > 0,
    removeTaskPlannedPlace: (taskId, repoId) => remove.run(taskId, repoId).changes > 0,
  }
}

function toPlannedPlace({ repoId, config: stored, lastError }: PlaceRow): PlannedPlace | undefined {
  const config = parseJson(stored)
  return isPlannedPlaceConfig(config) ? { repoId, config, lastError } : undefined
}

function isPlannedPlaceConfig(value: unknown): value is PlannedPlaceConfig {
  if (!isRecord(value)) return false
  return ['branchName', 'baseBranch', 'upstreamRemote'].every((name) =>
    ['undefined', 'string'].includes(typeof value[name]),
  )
}
