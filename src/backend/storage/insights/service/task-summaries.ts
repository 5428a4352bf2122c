import { setImmediate as nextTurn } from 'node:timers/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { InsightsStore } from '../store/insights-store.ts'
import type { SessionCollector } from './session-collector.ts'
import type { SessionQueue } from './session-queue.ts'
import { buildTaskRow, type TaskCollector } from './tasks.ts'

export interface TaskSummariesOptions {
  database: InsightsDatabase
  store: InsightsStore
  tasks: TaskCollector
  collector: SessionCollector
  sessions: Pick<SessionQueue, 'find'>
  logger: ScopedLogger
  /** Answers the time before which nothing is kept. */
  cutoff: () => number
  /** Tells pages that there are new figures. */
  announce: () => void
  yieldToEventLoop?: () => Promise<unknown>
  /** Aborted when the insights are closed. */
  closing: AbortSignal
}

/** Keeps what closed tasks came to, and how tasks belong together. */
export interface TaskSummaries {
  /** Whether something could not be read, so that the next start has to try again. */
  readonly hasFailed: boolean
  refresh(taskId: string): Promise<void>
  /** Takes over which tasks are closed and how tasks belong together, for these tasks or for all. */
  sync(taskIds?: Iterable<string>): Promise<void>
}

const tasksPerPause = 200

export function createTaskSummaries(options: TaskSummariesOptions): TaskSummaries {
  const { database, store, tasks, collector, sessions, logger } = options
  const { cutoff, announce, yieldToEventLoop = nextTurn, closing } = options
  let hasFailed = false

  async function refresh(taskId: string) {
    try {
      const task = tasks.collectTask(taskId)
      if (!task || closing.aborted) return
      const stored = database.all<{ id: string }>(
        'SELECT session_id AS id FROM sessions WHERE task_id = ? ORDER BY started_at, session_id',
        [taskId],
      )
      const summaries = []
      for (const { id } of stored) {
        const summary = await summarizeSession(taskId, id)
        if (summary) summaries.push(summary)
      }
      if (!closing.aborted) store.upsertTask(buildTaskRow(task, summaries))
    } catch (err) {
      logger.warn('insights task summary failed', { taskId, err })
    }
  }

  async function summarizeSession(taskId: string, sessionId: string) {
    const stored = store.readSummaryRows(sessionId)
    try {
      const found = await sessions.find(sessionId)
      if (!found || (stored && collector.isCurrent(found.listing))) return stored
      const { events } = await collector.readWhole(found)
      if (events.length === 0) return stored
      const fromHooks = events.some((event) => event.type === 'session' && event.source === 'hooks')
      if (fromHooks && stored) return stored
      const { summary } = collector.fold(found.reference, events, 'task')
      // Turns that the conversation has lost were worked on for the task, too.
      summary.turns.push(...(stored?.turns.filter((turn) => turn.turn_key < 0) ?? []))
      return summary
    } catch (err) {
      logger.warn('insights task session read failed', { taskId, sessionId, err })
      return stored
    }
  }

  async function syncSome(taskIds: string[]) {
    const known = tasks.collectTasks(taskIds)
    store.replaceTaskRelations(
      known.map(({ relation }) => relation),
      (taskId) => tasks.isTask(taskId),
    )
    const closings = database.all<{ id: string; closedAt: number | null }>(
      'SELECT task_id AS id, closed_at AS closedAt FROM tasks WHERE task_id IN (SELECT value FROM json_each(?))',
      [JSON.stringify(taskIds)],
    )
    const stored = new Map(closings.map(({ id, closedAt }) => [id, closedAt]))
    const oldest = cutoff()
    // An open task has no summary until it is closed for the first time, and an expired one has none any more.
    const changed = known
      .map(({ task }) => task)
      .filter(({ taskId, closedAt }) => (stored.get(taskId) ?? null) !== closedAt && (closedAt ?? oldest) >= oldest)
    for (const { taskId } of changed) {
      if (closing.aborted) return
      await refresh(taskId)
      await yieldToEventLoop()
    }
    if (changed.length > 0) announce()
  }

  return {
    get hasFailed() {
      return hasFailed
    },
    refresh,
    async sync(taskIds = tasks.listTaskIds()) {
      try {
        for (const ids of new ChunkIterator([...taskIds], tasksPerPause)) {
          if (closing.aborted) return
          await syncSome(ids)
          await yieldToEventLoop()
        }
      } catch (err) {
        hasFailed = true
        logger.warn('insights task sync failed', { err })
      }
    },
  }
}
