import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { chunk } from '#common/collections/iterators.ts'
import { parseJson } from '#common/json/read.ts'
import type { ActionFired, BackfillProgress, InsightsStatus, SessionLinks, TaskFamilyRecord } from '#common/insights/insights.ts' // prettier-ignore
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
import { buildTaskRow, readTaskRelations, type TaskCollector } from './service/tasks.ts'
import type { SessionListing, SessionSource } from './sources/session-source.ts'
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

/** How long to wait after the end of a turn: a chat's log gets the last updates a moment later. */
const turnSettleMs = 1500
const sessionsPerPause = 20
/**
 * After each session of a backfill, the service rests for this many times as long as the session took. A start may have
 * years of sessions to count, and a person works meanwhile.
 */
const restFactor = 3
const listingsPerPause = 500
const tasksPerPause = 200
const followOpenTurnsMs = 30_000
/** A turn that has been open for longer was never ended, and isn't followed any more. */
const longestTurnMs = 7 * dayMs
const sessionsPerRelabelling = 50

const never = () => false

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

  let closing = false
  /** Whether something could not be read, so that the next start has to try again. */
  let hasFailed = false
  let followedAt = 0
  let backfill: BackfillProgress = { done: false, sessionsTotal: 0, sessionsDone: 0 }
  const counted = new Set<string>()
  /** The sessions that wait to be counted. Null: the session is looked up when its turn comes. */
  const queue = new Map<string, FoundSession | null>()
  const timers = new Map<string, NodeJS.Timeout>()
  let draining: Promise<void> | null = null
  let lastJob: Promise<unknown> = Promise.resolve()

  /**
   * Runs a job after all earlier ones, so that sessions are written one after another. A failed job doesn't stop those
   * behind it.
   */
  function inTurn<T>(job: () => Promise<T>): Promise<T> {
    const result = lastJob.then(job)
    lastJob = result.catch(() => {})
    return result
  }

  function forget(sessionId: string) {
    clearTimeout(timers.get(sessionId))
    timers.delete(sessionId)
    queue.delete(sessionId)
  }

  async function listFrom(source: SessionSource, since: number | null, id?: string): Promise<SessionListing[]> {
    return timing.timeAsync('list', async () => source.listSessions(since, id))
  }

  async function findSession(sessionId: string): Promise<FoundSession | undefined> {
    for (const source of sources) {
      try {
        const listing = (await listFrom(source, null, sessionId)).find((entry) => entry.sessionId === sessionId)
        const found = collector.find(source, listing)
        if (found) return found
      } catch (err) {
        logger.warn('insights session lookup failed', { sessionId, err })
      }
    }
    return undefined
  }

  /**
   * Queues the sessions that have news. `force` selects further sessions, and `whole` those that are read from their
   * beginning.
   */
  async function listChangedSessions({
    counting = false,
    since,
    force = never,
    whole = never,
  }: {
    counting?: boolean
    /** Marks of the sources, since which to look for news. */
    since?: readonly number[] | undefined
    force?: (session: FoundSession) => boolean
    whole?: (session: FoundSession) => boolean
  }) {
    const changed = new Map<string, FoundSession>()
    for (const [index, source] of sources.entries()) {
      try {
        for (const [at, listing] of (await listFrom(source, since?.[index] ?? null)).entries()) {
          if (at % listingsPerPause === listingsPerPause - 1) await yieldToEventLoop()
          if (closing) return
          const isCurrent = collector.isCurrent(listing)
          // Most are, after years, and what is known of them need not be read for that.
          if (isCurrent && force === never) continue
          const found = collector.find(source, listing)
          if (!found || changed.has(listing.sessionId)) continue
          if (isCurrent && !force(found)) continue
          changed.set(listing.sessionId, { ...found, whole: whole(found) })
        }
      } catch (err) {
        hasFailed = true
        logger.warn('insights session listing failed', { err })
      }
    }
    // What was spent in a fork is told from what its original counts already.
    const createdAt = ([, { reference }]: [string, FoundSession]) => reference.createdAt ?? 0
    for (const [sessionId, found] of [...changed].sort((one, other) => createdAt(one) - createdAt(other))) {
      if (queue.get(sessionId)) continue
      queue.set(sessionId, found)
      if (counting) counted.add(sessionId)
    }
  }

  /** Counts the queued sessions. All callers at the same time wait for one run. */
  function drainSessionQueue(): Promise<void> {
    draining ??= drain()
    return draining
  }

  async function drain() {
    // Whoever adds a session from now on must find this run, or none: it may not end before it is known.
    await Promise.resolve()
    try {
      await processQueue()
    } finally {
      draining = null
    }
  }

  async function processQueue() {
    let done = 0
    /** Sessions that failed once already, and aren't tried a third time. */
    const again = new Set<string>()
    while (queue.size > 0 && !closing) {
      const [sessionId, job] = queue.entries().next().value!
      queue.delete(sessionId)
      const began = performance.now()
      const found = job ?? (await findSession(sessionId))
      if (found) await processSession(found, 'insights session read failed')
      const outdated = store.listOutdated().filter((id) => !again.has(id))
      if (outdated.length > 0) {
        // Before others rely on what it counts.
        const others = [...queue]
        queue.clear()
        for (const id of outdated) queue.set(id, null)
        for (const [id, other] of others) queue.set(id, other)
        for (const id of outdated) again.add(id)
      }
      if (counted.delete(sessionId)) backfill = { ...backfill, sessionsDone: backfill.sessionsDone + 1 }
      done += 1
      const isPause = done % sessionsPerPause === 0 && queue.size > 0
      if (isPause) announce()
      if (counted.size > 0) await sleep(restFactor * (performance.now() - began), undefined, { ref: false })
      else if (isPause) await yieldToEventLoop()
    }
  }

  /** Counts one session. `read`: its events, where they were read already. */
  async function processSession(found: FoundSession, failure: string, read?: Promise<SessionRead>, rewoundAt?: number) {
    try {
      await inTurn(async () => {
        if (!closing) await collector.process(found, read, rewoundAt)
      })
    } catch (err) {
      hasFailed = true
      logger.warn(failure, { sessionId: found.listing.sessionId, err })
    }
  }

  /** Learns the names of commands, and renames calls in sessions that were counted before the names were known. */
  async function learnCommands(): Promise<boolean> {
    try {
      collector.learn()
      const relabellings = collector.takeRelabellings()
      for (let from = 0; from < relabellings.length && !closing; from += sessionsPerRelabelling) {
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
    return inTurn(async () => {
      const time = now()
      const limits = [purgeFloor(), retentionDays()] as const
      const attempt = (step: () => boolean) => {
        if (closing) return false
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

  async function refreshTaskSummary(taskId: string) {
    try {
      const task = tasks.collectTask(taskId)
      if (!task || closing) return
      const sessions = database.all<{ id: string }>(
        'SELECT session_id AS id FROM sessions WHERE task_id = ? ORDER BY started_at, session_id',
        [taskId],
      )
      const summaries = []
      for (const { id } of sessions) {
        const summary = await summarizeSession(taskId, id)
        if (summary) summaries.push(summary)
      }
      if (!closing) store.upsertTask(buildTaskRow(task, summaries))
    } catch (err) {
      logger.warn('insights task summary failed', { taskId, err })
    }
  }

  async function summarizeSession(taskId: string, sessionId: string) {
    const stored = store.readSummaryRows(sessionId)
    try {
      const found = await findSession(sessionId)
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

  async function syncTasks(taskIds: Iterable<string> = tasks.listTaskIds()) {
    try {
      for (const ids of chunk([...taskIds], tasksPerPause)) {
        if (closing) return
        await syncSomeTasks(ids)
        await yieldToEventLoop()
      }
    } catch (err) {
      hasFailed = true
      logger.warn('insights task sync failed', { err })
    }
  }

  async function syncSomeTasks(taskIds: string[]) {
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
    const oldest = retentionCutoff(now(), purgeFloor(), retentionDays())
    // An open task has no summary until it is closed for the first time, and an expired one has none any more.
    const changed = known
      .map(({ task }) => task)
      .filter(({ taskId, closedAt }) => (stored.get(taskId) ?? null) !== closedAt && (closedAt ?? oldest) >= oldest)
    for (const { taskId } of changed) {
      if (closing) return
      await refreshTaskSummary(taskId)
      await yieldToEventLoop()
    }
    if (changed.length > 0) announce()
  }

  /** Names the way of counting. When it changes, or more days are kept, all sessions must be looked at again. */
  const countedAs = () => `${foldVersion}${retentionDays()}`

  function readCountedUntil(): CountedUntil | undefined {
    const stored = parseJson(store.getMeta('counted_until') ?? '') as CountedUntil | undefined
    return stored?.as === countedAs() && stored.marks.length === sources.length ? stored : undefined
  }

  async function runBackfill(mustReadWhole: (session: FoundSession) => boolean) {
    const countedUntil: CountedUntil = { as: countedAs(), at: now(), marks: sources.map((source) => source.mark()) }
    backfill = { done: false, sessionsTotal: 0, sessionsDone: 0 }
    collector.noteSubjects(true)
    // It ended before the commands were learned, so that nobody knows which sessions were named with them.
    const wasInterrupted = store.getMeta('backfill_pending') === '1'
    const force = wasInterrupted ? () => true : mustReadWhole
    const before = force === never ? readCountedUntil() : undefined
    await listChangedSessions({ counting: true, since: before?.marks, force, whole: mustReadWhole })
    for (const sessionId of store.listOutdated()) if (!queue.has(sessionId)) queue.set(sessionId, null)
    // Otherwise a back end that is killed soon after its start would have the next one count years anew.
    if (counted.size > 0) store.setMeta('backfill_pending', '1')
    backfill = { ...backfill, sessionsTotal: counted.size }
    await drainSessionQueue()
    collector.noteSubjects(false)
    if (closing) return

    const isLearned = await learnCommands()
    if (closing) return
    if (isLearned) store.setMeta('backfill_pending', '0')
    counted.clear()
    backfill = { ...backfill, done: true }
    try {
      store.setMeta('backfill_done_at', String(now()))
    } catch (err) {
      logger.warn('insights backfill mark not written', { err })
    }
    announce('now')
    await syncTasks(tasks.listTaskIds(before?.at))
    if (!closing && !hasFailed) store.setMeta('counted_until', JSON.stringify(countedUntil))
    await runRetention()
  }

  function readAhead(found: FoundSession, how?: { deleting: boolean }): Promise<SessionRead> {
    const read = collector.readWhole(found, how)
    // It may fail before the session's turn has come. Whoever awaits it then still hears of that.
    read.catch(() => {})
    return read
  }

  function turnCompleted(sessionId: string) {
    if (closing) return
    clearTimeout(timers.get(sessionId))
    const timer = setTimeout(() => {
      timers.delete(sessionId)
      if (!queue.has(sessionId)) queue.set(sessionId, null)
      void drainSessionQueue().then(() => announce())
    }, turnSettleMs)
    timers.set(sessionId, timer.unref())
  }

  /** Reads running turns again from time to time, as long as somebody looks at the figures. */
  function followOpenTurns() {
    if (closing || now() - followedAt < followOpenTurnsMs) return
    followedAt = now()
    const open = database.all<{ id: string }>(
      'SELECT DISTINCT session_id AS id FROM turns WHERE started_at > ? AND ended_at IS NULL AND turn_key > 0',
      [followedAt - longestTurnMs],
    )
    void Promise.all(open.map(({ id }) => findSession(id))).then(async (found) => {
      const changed = closing ? [] : found.filter((session) => session && !collector.isCurrent(session.listing))
      if (changed.length === 0) return
      for (const session of changed) queue.set(session!.listing.sessionId, session!)
      await drainSessionQueue()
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
    status: () => ({ enabled: true, backfill }),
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
      if (!parsed || closing) return
      store.addActionFired(parsed, now())
      announce()
    },
    async refresh() {
      await listChangedSessions({})
      await drainSessionQueue()
      await syncTasks()
      if (!closing) announce('now')
    },
    clear() {
      for (const sessionId of [...timers.keys(), ...queue.keys()]) forget(sessionId)
      store.clear(now())
      announce('now')
      void runRetention()
    },

    async runBackfill(mustReadWhole = never) {
      try {
        await runBackfill(mustReadWhole)
      } catch (err) {
        logger.warn('insights backfill failed', { err })
      }
    },

    turnCompleted,
    turnChanged: turnCompleted,

    async sessionLogRewritten(sessionId, { rewound = false } = {}) {
      if (closing) return
      forget(sessionId)
      const rewoundAt = rewound ? now() : undefined
      try {
        // It goes on as a new conversation, of which the agent counts the cost anew.
        if (rewoundAt !== undefined) {
          store.addFact(sessionId, { kind: 'status', at: rewoundAt, value: costBaseline(0) })
        }
        const found = await findSession(sessionId)
        if (!found) return
        await processSession(found, 'insights recount after rewrite failed', readAhead(found), rewoundAt)
        announce()
      } catch (err) {
        logger.warn('insights recount after rewrite failed', { sessionId, err })
      }
    },

    async beforeSessionsDeleted(sessionIds) {
      if (closing) return
      for (const sessionId of sessionIds) forget(sessionId)
      try {
        const reads = await Promise.all(sessionIds.map(readBeforeDeletion))
        const changed = reads.filter((read) => read !== null)
        await Promise.all(
          changed.map(({ found, read }) => processSession(found, 'insights recount before delete failed', read)),
        )
        if (changed.length > 0) announce()
      } catch (err) {
        logger.warn('insights recount before delete failed', { sessionIds, err })
      }
    },

    recordSessionFact(sessionId, fact) {
      if (closing) return
      try {
        store.addFact(sessionId, fact)
        // A turn counts from its beginning, and what it has cost may become known only after its end.
        if (fact.kind !== 'turn_end') turnCompleted(sessionId)
      } catch (err) {
        logger.warn('insights session fact not recorded', { sessionId, err })
      }
    },
    refreshTaskSummary: (taskId) => refreshTaskSummary(taskId),
    syncTasks,

    prEvents: options.prEvents,
    deletedNames: options.deletedNames,
    async close() {
      closing = true
      clearInterval(retentionTimer)
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
      await draining
      await lastJob
    },
  }
}
