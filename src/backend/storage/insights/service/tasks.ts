/*
 * Turns task records of the application database into the rows that the insights keep, and reads
 * task relations back. The collector fetches stored tasks and maps each to its times and to a
 * relation row; the summary service passes such a task, with the summaries of its sessions, to the
 * code that adds up one task row. Null stands for an unknown value throughout and is kept apart
 * from zero. Reading relations uses the insights database alone, so it works from what was stored
 * earlier.
 */
import {
  isTaskRelationKind,
  type TaskFamilyRecord,
  type TaskRelationKind,
  type TaskSessionRecord,
} from '#common/insights/insights.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { lengthOf, readIntervals } from '../folding/work-times.ts'
import type { SessionSummary, TaskRelationRow, TaskRow, TurnRow, UsageColumns } from '../store/rows.ts'

/** What the application knows of a task. Times are milliseconds. */
export interface CollectedTask {
  taskId: string
  repoId: string | null
  createdAt: number | null
  /** Null while it is open. */
  closedAt: number | null
}

export interface TaskCollector {
  /** Reads a task; undefined when it was deleted. */
  collectTask(taskId: string): CollectedTask | undefined
  /** Reads several tasks, without deleted ones. */
  collectTasks(taskIds: string[]): { task: CollectedTask; relation: TaskRelationRow }[]
  /** All tasks, or with `since` only those that are open or have changed since that time. */
  listTaskIds(since?: number): string[]
  isTask(taskId: string): boolean
}

/**
 * Just these members are needed, so any object that has them can serve as the database.
 */
type TaskReads = Pick<
  AppDatabase,
  'getTaskSummary' | 'getTaskSummaries' | 'getTaskName' | 'getLiveTaskIds' | 'getArchivedTaskIds' | 'taskRelationships'
>
type StoredTask = NonNullable<ReturnType<TaskReads['getTaskSummary']>>

/** Reads tasks from the application database. An archived task counts as closed. */
export function createTaskCollector(database: TaskReads): TaskCollector {
  return {
    collectTask(taskId) {
      const task = database.getTaskSummary(taskId)
      return task && toCollected(task)
    },
    // `since` narrows the archived tasks only; live ones are listed in full each time, because an
    // open task can change without a date to search by here.
    listTaskIds: (since) => [
      ...database.getLiveTaskIds(),
      ...database.getArchivedTaskIds(since === undefined ? undefined : new Date(since).toISOString()),
    ],
    isTask: (taskId) => database.getTaskName(taskId) !== undefined,
    collectTasks: (taskIds) =>
      database.getTaskSummaries(taskIds).map((task) => ({
        task: toCollected(task),
        relation: toRelationRow(task, database.taskRelationships.creatingSessionOf(task.id)),
      })),
  }
}

/**
 * The first worktree entry decides the repository. A date that can't be parsed gives NaN, which
 * `||` turns into null, so NaN never reaches a row or the comparison of closing times in the task
 * sync.
 */
function toCollected({ id, createdAt, archivedAt, worktreeEntries }: StoredTask): CollectedTask {
  return {
    taskId: id,
    repoId: worktreeEntries[0]?.repoId ?? null,
    createdAt: Date.parse(createdAt) || null,
    closedAt: archivedAt === null ? null : Date.parse(archivedAt) || null,
  }
}

/**
 * A parent wins over an earlier task when the kind is chosen, but both ids are kept: subtask of A
 * and follow-up of B gives parent A, created from B, kind 'subtask'.
 */
function toRelationRow({ id, relations = [] }: StoredTask, creatingSessionId: string | null): TaskRelationRow {
  const parent = relations.find(({ relation }) => relation === 'subtask-of')
  const earlier = relations.find(({ relation }) => relation === 'follow-up-of')
  // Matches a relation that was created by the very task it points to. It counts only where no
  // follow-up names the origin, and gives the kind 'related' only without a parent as well.
  const creator = relations.find(({ creatorId, taskId }) => creatorId === taskId)
  const linked: TaskRelationKind | null = creator ? 'related' : null
  return {
    task_id: id,
    parent_task_id: parent?.taskId ?? null,
    created_from_task_id: (earlier ?? creator)?.taskId ?? null,
    relation: parent ? 'subtask' : earlier ? 'follow-up' : linked,
    created_by_session_id: creatingSessionId,
  }
}

/**
 * Recorded intervals take precedence. Without them, 5000 ms with 2000 blocked gives 3000, and
 * blocked time beyond the duration gives 0 rather than a negative value.
 */
function workedMs({ intervals, duration_ms: durationMs, blocked_ms: blockedMs }: TurnRow): number | null {
  if (intervals !== null) return lengthOf(readIntervals(intervals))
  return durationMs === null ? null : Math.max(0, durationMs - blockedMs)
}

/** Sums up a task over all its sessions. */
export function buildTaskRow(task: CollectedTask, summaries: readonly SessionSummary[]): TaskRow {
  const turns = summaries.flatMap((summary) => summary.turns)
  // Skips unknown values: null, 5 and 7 give 12, while nothing but nulls gives null, so that
  // "unknown" doesn't look like zero.
  const addUp = (values: (number | null)[]) => {
    const known = values.filter((value) => value !== null)
    return known.length > 0 ? known.reduce((sum, value) => sum + value, 0) : null
  }
  const total = (member: keyof UsageColumns | 'cost_amount') => addUp(turns.map((turn) => turn[member]))
  const starts = turns.map((turn) => turn.started_at).filter((time) => time !== null)
  // Turns without an amount don't count here. An amount whose currency is null does, as a currency
  // of its own, so next to one in another currency it leaves the task without a cost.
  const currencies = new Set(turns.filter((turn) => turn.cost_amount !== null).map((turn) => turn.cost_currency))
  // The session with the most turns names the adapter. The sort is stable, so on a tie the earlier
  // summary wins; without summaries there is none.
  const busiest = summaries.toSorted((one, other) => other.turns.length - one.turns.length)[0]
  return {
    task_id: task.taskId,
    repo_id: task.repoId,
    adapter_id: busiest?.session.adapter_id ?? null,
    created_at: task.createdAt,
    first_turn_at: starts.length > 0 ? Math.min(...starts) : null,
    closed_at: task.closedAt,
    sessions: summaries.length,
    turns: turns.length,
    agent_ms: addUp(turns.map(workedMs)),
    input_tokens: total('input_tokens'),
    output_tokens: total('output_tokens'),
    thought_tokens: total('thought_tokens'),
    cache_read_tokens: total('cache_read_tokens'),
    cache_write_tokens: total('cache_write_tokens'),
    // Amounts in several currencies have no sum.
    cost_amount: currencies.size > 1 ? null : total('cost_amount'),
    cost_currency: currencies.size > 1 ? null : ([...currencies][0] ?? null),
    approx: turns.some((turn) => turn.approx) ? 1 : 0,
  }
}

/** The relations of a task; undefined when the insights know nothing about it. */
export function readTaskRelations(database: InsightsDatabase, taskId: string): TaskFamilyRecord | undefined {
  const row = database.get<TaskRelationRow>('SELECT * FROM task_relations WHERE task_id = ?', [taskId])
  const children = database.all<{ id: string }>(
    'SELECT task_id AS id FROM task_relations WHERE parent_task_id = ? ORDER BY task_id',
    [taskId],
  )
  const sessions = database.all<TaskSessionRecord>(
    `SELECT session_id AS sessionId, adapter_id AS adapterId, started_at AS startedAt,
       (SELECT count(*) FROM turns WHERE turns.session_id = sessions.session_id) AS turns
     FROM sessions WHERE task_id = ? ORDER BY started_at, session_id`,
    [taskId],
  )
  // A task can be known through any one of these: its own relation row, a child that names it as
  // parent, or a session. Only if all are missing is the table of summaries asked, and a task
  // found just there gets a record with empty lists and nulls.
  const isKnown = row || children.length > 0 || sessions.length > 0
  if (!isKnown && !database.get('SELECT 1 FROM tasks WHERE task_id = ?', [taskId])) return undefined
  return {
    taskId,
    parentTaskId: row?.parent_task_id ?? null,
    createdFromTaskId: row?.created_from_task_id ?? null,
    relation: isTaskRelationKind(row?.relation) ? row.relation : null,
    createdBySessionId: row?.created_by_session_id ?? null,
    childTaskIds: children.map(({ id }) => id),
    sessions: sessions.map((session) => ({ ...session })),
  }
}
