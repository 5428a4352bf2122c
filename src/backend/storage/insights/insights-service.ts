import { setImmediate as nextTurn } from 'node:timers/promises'
import { parseJson } from '#common/json/read.ts'
import type { ActionFired, InsightsStatus, SessionLinks, TaskFamilyRecord } from '#common/insights/insights.ts'
import type { MetricAnswer, MetricDescriptor, MetricRequest } from '#common/insights/metrics.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsDatabase } from './database/insights-database.ts'
import { costBaseline } from './folding/turn-costs.ts'
import { MetricQueryError, parseMetricRequest, validateMetricRequest } from './metrics/metric-request.ts'
import type { MetricRegistry } from './metrics/registry.ts'
import type { DeletedNamesRecorder } from './recorders/deleted-names.ts'
import type { PrEventRecorder } from './recorders/pr-events.ts'
import { parseActionFired } from './service/action-fired.ts'
import type { MetricAnswerCache } from './service/answer-cache.ts'
import { labelAnswer, type EntityNames } from './service/names.ts'
import type { InsightsTiming } from './service/op-timing.ts'
import { foldVersion, type FoundSession, type SessionCollector, type SessionRead } from './service/session-collector.ts'
import { createSessionQueue } from './service/session-queue.ts'
import { createTaskSummaries } from './service/task-summaries.ts'
import { readTaskRelations, type TaskCollector } from './service/tasks.ts'
import type { SessionSource } from './sources/session-source.ts'
import type { InsightsStore, StoredSessionFact } from './store/insights-store.ts'
import { dayMs, retentionCutoff } from './store/retention.ts'

/**
 * Keeps count of what agents did, and answers questions about it. The hooks return at once, never fail, and do nothing
 * once the insights are closed; counting happens in the background, one session at a time.
 */
export interface InsightsService {
  status(): InsightsStatus
  listMetrics(): MetricDescriptor[]
  /**
   * Answers a request that came from a page or a tool, unchecked. Fails with a `MetricQueryError` for what can't be
   * asked.
   */
  metric(request: unknown): MetricAnswer
  taskRelations(taskId: string): TaskFamilyRecord | undefined
  sessionLinks(sessionId: string): SessionLinks | undefined
  recordActionFired(action: unknown): void
  /** Reads what is new in all sessions. */
  refresh(): Promise<void>
  /** Deletes all that was collected. Only what happens from now on counts again. */
  clear(): void

  /** Counts the sessions that existed before. `mustReadWhole` marks those that are read anew from their beginning. */
  runBackfill(mustReadWhole?: (session: FoundSession) => boolean): Promise<void>
  turnCompleted(sessionId: string): void
  /** To be called when something about a running turn counts already: it has begun, its agent asks, or was answered. */
  turnChanged(sessionId: string): void
  /** To be called when the stored update log of a session was rewritten. `rewound`: its conversation was taken back. */
  sessionLogRewritten(sessionId: string, options?: { rewound?: boolean }): Promise<void>
  /**
   * To be called before sessions or their logs are deleted. When it returns, everything that is needed from them was
   * read.
   */
  beforeSessionsDeleted(sessionIds: string[]): Promise<void>
  /** Notes what an agent's hooks or status line reported about a session, or what was known when a prompt was sent. */
  recordSessionFact(sessionId: string, fact: StoredSessionFact): void
  /** @uncalled */
  refreshTaskSummary(taskId: string): Promise<void>
  /** Takes over which tasks are closed and how tasks belong together, for these tasks or for all. */
  syncTasks(taskIds?: Iterable<string>): Promise<void>

  prEvents: PrEventRecorder
  deletedNames: DeletedNamesRecorder
  close(): Promise<void>
}

export interface InsightsServiceOptions {
  database: InsightsDatabase
  store: InsightsStore
  sources: readonly SessionSource[]
  collector: SessionCollector
  tasks: TaskCollector
  registry: MetricRegistry
  answers: MetricAnswerCache
  names: EntityNames
  prEvents: PrEventRecorder
  deletedNames: DeletedNamesRecorder
  logger: ScopedLogger
  timing: InsightsTiming
  now: () => number
  retentionDays: () => number
  /** Answers the time before which nothing may be kept. */
  purgeFloor: () => number
  /** Tells pages that there are new figures. `now` announces them without waiting for more. */
  announce: (when?: 'now') => void
  yieldToEventLoop?: () => Promise<unknown>
}

const followOpenTurnsMs = 30_000
/** A turn that has been open for longer was never ended, and isn't followed any more. */
const longestTurnMs = 7 * dayMs
const sessionsPerRelabelling = 50

/** How far the last start counted everything, so that the next one needn't look at that again. */
interface CountedUntil {
  as: string
  /** When it counted, in milliseconds. */
  at: number
  /** The marks of the sources, in their order. */
  marks: number[]
}

export function createInsightsService(options: InsightsServiceOptions): InsightsService {
  const { database, store, sources, collector, tasks, registry, answers, names, logger, timing } = options
  const { now, retentionDays, purgeFloor, announce, yieldToEventLoop = nextTurn } = options

  const end = new AbortController()
  const closing = end.signal
  const shared = { store, collector, logger, announce, yieldToEventLoop, closing }
  const queue = createSessionQueue({ ...shared, sources, timing })
  const summaries = createTaskSummaries({
    ...shared,
    database,
    tasks,
    sessions: queue,
    cutoff: () => retentionCutoff(now(), purgeFloor(), retentionDays()),
  })
  let followedAt = 0

  /** Learns the names of commands, and renames calls in sessions that were counted before the names were known. */
  async function learnCommands(): Promise<boolean> {
    try {
      collector.learn()
      const relabellings = collector.takeRelabellings()
      for (let from = 0; from < relabellings.length && !closing.aborted; from += sessionsPerRelabelling) {
        if (from > 0) await yieldToEventLoop()
        const batch = relabellings.slice(from, from + sessionsPerRelabelling)
        timing.time(
          'vocab-relabel',
          () => store.relabelSubjects(batch),
          () => ({ sessions: batch.length }),
        )
      }
      return true
    } catch (err) {
      logger.warn('insights vocabulary not learned', { err })
      return false
    }
  }

  function runRetention(): Promise<void> {
    return queue.inTurn(async () => {
      const time = now()
      const limits = [purgeFloor(), retentionDays()] as const
      const attempt = (step: () => boolean) => {
        if (closing.aborted) return false
        try {
          return timing.time('retention', step)
        } catch (err) {
          logger.warn('insights retention failed', { err })
          return false
        }
      }
      const repeat = async (step: () => boolean) => {
        while (attempt(step)) {
          announce()
          await yieldToEventLoop()
        }
      }
      await repeat(() => store.purgeExpiredBatch(time, ...limits))
      const isApplied = attempt(() => {
        store.applyRetention(time, ...limits)
        store.pruneTaskRelations()
        return true
      })
      if (isApplied) announce()
      await repeat(() => store.releaseFreePages())
    })
  }

  /** Names the way of counting. When it changes, or more days are kept, all sessions must be looked at again. */
  const countedAs = () => `${foldVersion}${retentionDays()}`

  function readCountedUntil(): CountedUntil | undefined {
    const stored = parseJson(store.getMeta('counted_until') ?? '') as CountedUntil | undefined
    return stored?.as === countedAs() && stored.marks.length === sources.length ? stored : undefined
  }

  async function runBackfill(mustReadWhole?: (session: FoundSession) => boolean) {
    const countedUntil: CountedUntil = { as: countedAs(), at: now(), marks: sources.map((source) => source.mark()) }
    collector.noteSubjects(true)
    // It ended before the commands were learned, so that nobody knows which sessions were named with them.
    const wasInterrupted = store.getMeta('backfill_pending') === '1'
    const force = wasInterrupted ? () => true : mustReadWhole
    const before = force ? undefined : readCountedUntil()
    await queue.beginBackfill({ since: before?.marks, force, whole: mustReadWhole })
    for (const sessionId of store.listOutdated()) queue.add(sessionId)
    // Otherwise a back end that is killed soon after its start would have the next one count years anew.
    if (queue.backfill.sessionsTotal > 0) store.setMeta('backfill_pending', '1')
    await queue.drain()
    collector.noteSubjects(false)
    if (closing.aborted) return

    const isLearned = await learnCommands()
    if (closing.aborted) return
    if (isLearned) store.setMeta('backfill_pending', '0')
    queue.endBackfill()
    try {
      store.setMeta('backfill_done_at', String(now()))
    } catch (err) {
      logger.warn('insights backfill mark not written', { err })
    }
    announce('now')
    await summaries.sync(tasks.listTaskIds(before?.at))
    const isComplete = !queue.hasFailed && !summaries.hasFailed
    if (!closing.aborted && isComplete) store.setMeta('counted_until', JSON.stringify(countedUntil))
    await runRetention()
  }

  function readAhead(found: FoundSession, how?: { deleting: boolean }): Promise<SessionRead> {
    const read = collector.readWhole(found, how)
    // It may fail before the session's turn has come. Whoever awaits it then still hears of that.
    read.catch(() => {})
    return read
  }

  /** Reads running turns again from time to time, as long as somebody looks at the figures. */
  function followOpenTurns() {
    if (closing.aborted || now() - followedAt < followOpenTurnsMs) return
    followedAt = now()
    const open = database.all<{ id: string }>(
      'SELECT DISTINCT session_id AS id FROM turns WHERE started_at > ? AND ended_at IS NULL AND turn_key > 0',
      [followedAt - longestTurnMs],
    )
    void Promise.all(open.map(({ id }) => queue.find(id))).then(async (found) => {
      const changed = closing.aborted ? [] : found.filter((session) => session && !collector.isCurrent(session.listing))
      if (changed.length === 0) return
      for (const session of changed) queue.addFound(session!)
      await queue.drain()
      announce()
    })
  }

  /** Begins to read a session before anything is awaited, because its deletion goes on at the first wait. */
  async function readBeforeDeletion(sessionId: string) {
    const reference = collector.referenceOf(sessionId)
    for (const source of reference ? sources : []) {
      try {
        const listed = source.listSessions(null, sessionId)
        const listing = (Array.isArray(listed) ? listed : await listed).find((entry) => entry.sessionId === sessionId)
        const found = collector.find(source, listing, reference)
        if (found)
          return collector.isCurrent(found.listing) ? null : { found, read: readAhead(found, { deleting: true }) }
      } catch (err) {
        logger.warn('insights session lookup failed', { sessionId, err })
      }
    }
    return null
  }

  // Once a day, and not when the setting changes: a slip can be taken back before anything is lost.
  const retentionTimer = setInterval(() => void runRetention(), dayMs).unref()

  return {
    status: () => ({ enabled: true, backfill: queue.backfill }),
    listMetrics: () => registry.list(),
    metric(request) {
      const parsed: MetricRequest = parseMetricRequest(request)
      const definition = registry.get(parsed.id)
      if (!definition) throw new MetricQueryError(`there is no metric '${parsed.id}'`)
      validateMetricRequest(definition, parsed)
      followOpenTurns()
      return labelAnswer(answers.read(definition, database, parsed), names, database)
    },
    taskRelations: (taskId) => readTaskRelations(database, taskId),
    sessionLinks(sessionId) {
      const session = database.get<{ taskId: string | null }>(
        'SELECT task_id AS taskId FROM sessions WHERE session_id = ?',
        [sessionId],
      )
      if (!session) return undefined
      const created = database.all<{ id: string }>(
        'SELECT task_id AS id FROM task_relations WHERE created_by_session_id = ? ORDER BY task_id',
        [sessionId],
      )
      const { runs } = database.get<{ runs: number }>(
        'SELECT count(*) AS runs FROM subagent_runs WHERE session_id = ?',
        [sessionId],
      )!
      return { sessionId, taskId: session.taskId, subagentRuns: runs, createdTaskIds: created.map(({ id }) => id) }
    },
    recordActionFired(action) {
      const parsed: ActionFired | undefined = parseActionFired(action)
      if (!parsed || closing.aborted) return
      store.addActionFired(parsed, now())
      announce()
    },
    async refresh() {
      await queue.addChanged()
      await queue.drain()
      await summaries.sync()
      if (!closing.aborted) announce('now')
    },
    clear() {
      queue.forgetAll()
      store.clear(now())
      announce('now')
      void runRetention()
    },

    async runBackfill(mustReadWhole) {
      try {
        await runBackfill(mustReadWhole)
      } catch (err) {
        logger.warn('insights backfill failed', { err })
      }
    },

    turnCompleted: (sessionId) => queue.addSoon(sessionId),
    turnChanged: (sessionId) => queue.addSoon(sessionId),

    async sessionLogRewritten(sessionId, { rewound = false } = {}) {
      if (closing.aborted) return
      queue.forget([sessionId])
      const rewoundAt = rewound ? now() : undefined
      try {
        // It goes on as a new conversation, of which the agent counts the cost anew.
        if (rewoundAt !== undefined) {
          store.addFact(sessionId, { kind: 'status', at: rewoundAt, value: costBaseline(0) })
        }
        const found = await queue.find(sessionId)
        if (!found) return
        await queue.countNow(found, 'insights recount after rewrite failed', readAhead(found), rewoundAt)
        announce()
      } catch (err) {
        logger.warn('insights recount after rewrite failed', { sessionId, err })
      }
    },

    async beforeSessionsDeleted(sessionIds) {
      if (closing.aborted) return
      queue.forget(sessionIds)
      try {
        const reads = await Promise.all(sessionIds.map(readBeforeDeletion))
        const changed = reads.filter((read) => read !== null)
        await Promise.all(
          changed.map(({ found, read }) => queue.countNow(found, 'insights recount before delete failed', read)),
        )
        if (changed.length > 0) announce()
      } catch (err) {
        logger.warn('insights recount before delete failed', { sessionIds, err })
      }
    },

    recordSessionFact(sessionId, fact) {
      if (closing.aborted) return
      try {
        store.addFact(sessionId, fact)
        // A turn counts from its beginning, and what it has cost may become known only after its end.
        if (fact.kind !== 'turn_end') queue.addSoon(sessionId)
      } catch (err) {
        logger.warn('insights session fact not recorded', { sessionId, err })
      }
    },
    refreshTaskSummary: (taskId) => summaries.refresh(taskId),
    syncTasks: (taskIds) => summaries.sync(taskIds),

    prEvents: options.prEvents,
    deletedNames: options.deletedNames,
    async close() {
      end.abort()
      clearInterval(retentionTimer)
      await queue.close()
    },
  }
}
