/**
 * `openInsights` opens the database of what agents did, together with everything that fills and reads it.
 *
 * To follow the parts: `sources` tell what a session did as events, `folding` turns the events into rows, `store`
 * writes them to `database`, `metrics` answers questions about them, `recorders` note what happens outside of sessions,
 * and `service` runs it all.
 */
import { join } from 'node:path'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { debounce } from '#backend/foundation/events/debounce.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { insightsFileName, openInsightsDatabase, type InsightsDatabase } from './database/insights-database.ts'
import { createInsightsService, type InsightsService } from './insights-service.ts'
import { createMetricRegistry } from './metrics/registry.ts'
import { createDeletedNamesRecorder } from './recorders/deleted-names.ts'
import { createPrEventRecorder } from './recorders/pr-events.ts'
import { createMetricAnswerCache } from './service/answer-cache.ts'
import { createEntityNames } from './service/names.ts'
import { watchAwakeTimes } from './service/awake-watch.ts'
import { timeInsightsOp } from './service/op-timing.ts'
import { createSessionCollector, type SubagentReader } from './service/session-collector.ts'
import { createTaskCollector } from './service/tasks.ts'
import { createUnavailableInsights } from './service/unavailable-insights.ts'
import { readSessionReference } from './sources/session-references.ts'
import { createTerminalSessionSource, type TerminalSessions } from './sources/terminal-source.ts'
import { createUpdateLogSource } from './sources/update-log-source.ts'
import { createInsightsStore } from './store/insights-store.ts'
import { retentionCutoff } from './store/retention.ts'

/**
 * What insights needs from the rest of the back end. `now` can be replaced so that tests control
 * the clock.
 */
export interface InsightsOptions {
  /** The data folder of the profile. */
  dataFolder: string
  appDatabasePath: string
  /**
   * The app's own database, from which session references, tasks and names are read. The rows of
   * insights go to a file of their own in `dataFolder`.
   */
  database: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  enabled?: boolean
  /**
   * A function, since it is asked anew whenever a cutoff or an answer is worked out, so a changed
   * setting counts without reopening.
   */
  retentionDays: () => number
  /** The sessions that run in terminals. Undefined counts chat sessions only. */
  terminals: TerminalSessions | undefined
  readSubagents: SubagentReader | undefined
  agentConfigDir: (adapterId: string) => string | null
  now?: () => number
}

export interface Insights extends InsightsService {
  /**
   * The database for other services that keep something there, such as usage limits and links between transcripts.
   * Undefined while it isn't open.
   */
  openDatabase: () => InsightsDatabase | undefined
}

/**
 * Announcements wait until changes have paused for 500 ms, but at most 3000 ms, so a steady stream
 * of changes still reaches listeners.
 */
const maxCachedAnswers = 500
const announceAfterMs = 500
const announceAtLeastMs = 3000
/** How long to gather changed tasks. Every change of a task is announced, but few of them open or close one. */
const syncTasksAfterMs = 5000
const syncTasksAtLeastMs = 60_000

/**
 * A database that can't be opened doesn't stop the caller: the error is logged and an unavailable
 * service comes back that carries its message. Only the opening is guarded, so an error thrown
 * while composing reaches the caller.
 */
export function openInsights(options: InsightsOptions): Insights {
  const { dataFolder, enabled = true } = options
  if (!enabled) return createUnavailableInsights({ enabled })
  let database: InsightsDatabase
  try {
    database = openInsightsDatabase(join(dataFolder, insightsFileName))
  } catch (err) {
    options.logger.error('insights database not opened', { err })
    return createUnavailableInsights({ enabled, openError: errorMessage(err) })
  }
  return compose(database, options)
}

function compose(insightsDatabase: InsightsDatabase, options: InsightsOptions): Insights {
  const { appDatabasePath, database, events, logger, retentionDays, terminals, now = Date.now } = options
  const answers = createMetricAnswerCache({ maxEntries: maxCachedAnswers, retentionDays, now })
  // The store reports its changes to the cache, so the cache has to exist first. Without this
  // link, answers would outlive the rows they were computed from.
  const store = createInsightsStore(insightsDatabase, (change) => answers.invalidate(change))
  const logs = createUpdateLogSource({ appDatabasePath, warn: (message) => logger.warn(message) })
  const sources = terminals ? [logs, createTerminalSessionSource(terminals)] : [logs]
  const timing = timeInsightsOp(logger)
  // Reads the stored time at each call, so a clearing counts at once for the next cutoff. With
  // nothing stored it is 0.
  const purgeFloor = () => Number(store.getMeta('cleared_at') ?? 0)
  const announceSoon = debounce(() => void events.emit('insights-changed', {}), announceAfterMs, {
    maxWait: announceAtLeastMs,
  })
  let isOpen = true
  // With 'now' it schedules first and then flushes, so there is something to flush. Once closed it
  // does nothing, so a late caller can't start the timer again.
  const announce = (when?: 'now') => {
    if (!isOpen) return
    announceSoon()
    if (when === 'now') announceSoon.flush()
  }

  const stopWatching = watchAwakeTimes({ store, now, logger })

  const service = createInsightsService({
    database: insightsDatabase,
    store,
    sources,
    collector: createSessionCollector({
      store,
      resolveReference: (sessionId) => readSessionReference(database, sessionId),
      readSubagents: options.readSubagents,
      agentConfigDir: options.agentConfigDir,
      cutoff: () => retentionCutoff(now(), purgeFloor(), retentionDays()),
      logger,
      timing,
      now,
    }),
    tasks: createTaskCollector(database),
    registry: createMetricRegistry({ now, retentionDays }),
    answers,
    names: createEntityNames(database),
    prEvents: createPrEventRecorder({
      database: insightsDatabase,
      logger,
      // This recorder gets the database and not the store, so the metrics it touches are named
      // here. They are invalidated before the announcement, so a listener that asks again gets
      // fresh answers.
      written() {
        answers.invalidate({ kind: 'rows', metrics: ['pull_requests', 'pr_merge_ms', 'task_funnel'] })
        announce()
      },
    }),
    deletedNames: createDeletedNamesRecorder({ database: insightsDatabase, logger, now }),
    logger,
    timing,
    now,
    retentionDays,
    purgeFloor,
    announce,
  })

  // A set, so a task that changes ten times before the next sync is synced once.
  const changedTasks = new Set<string>()
  const syncSoon = debounce(
    () => {
      // The ids are copied and the set emptied before the sync starts, so a task that changes
      // while it runs goes into the next batch.
      const ids = [...changedTasks]
      changedTasks.clear()
      void service.syncTasks(ids)
    },
    syncTasksAfterMs,
    { maxWait: syncTasksAtLeastMs },
  )
  const syncTasks = (tasks: readonly TaskSummary[]) => {
    for (const { id } of tasks) changedTasks.add(id)
    syncSoon()
  }
  events.on('tasks-changed', syncTasks)
  events.on('task-rows-changed', syncTasks)
  // The members below come after the spread, so this `close` replaces that of the service and
  // calls it in the middle of its own steps.
  return {
    ...service,
    openDatabase: () => (isOpen ? insightsDatabase : undefined),
    // The order matters. Listeners, timer and watch stop first, so no new work begins, and tasks
    // still gathered are dropped. The service then finishes while the database is open and
    // announcements still go out. Only after that does `isOpen` turn false, which keeps the
    // cancelled announcement from being scheduled again, and the database closes last.
    async close() {
      events.off('tasks-changed', syncTasks)
      events.off('task-rows-changed', syncTasks)
      syncSoon.cancel()
      stopWatching()
      await service.close()
      isOpen = false
      announceSoon.cancel()
      logs.close()
      insightsDatabase.close()
    },
  }
}
