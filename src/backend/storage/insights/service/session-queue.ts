import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import type { BackfillProgress } from '#common/insights/insights.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SessionListing, SessionSource } from '../sources/session-source.ts'
import type { InsightsStore } from '../store/insights-store.ts'
import type { InsightsTiming } from './op-timing.ts'
import type { FoundSession, SessionCollector, SessionRead } from './session-collector.ts'

export interface SessionQueueOptions {
  sources: readonly SessionSource[]
  collector: SessionCollector
  store: InsightsStore
  logger: ScopedLogger
  timing: InsightsTiming
  /** Tells pages that there are new figures. */
  announce: () => void
  yieldToEventLoop?: () => Promise<unknown>
  /** Aborted when the insights are closed. Nothing more is counted then. */
  closing: AbortSignal
}

/** Which sessions have news. */
export interface ChangedSessions {
  /** Marks of the sources, since which to look for news. */
  since?: readonly number[] | undefined
  /** Selects further sessions. */
  force?: ((session: FoundSession) => boolean) | undefined
  /** Selects the sessions that are read from their beginning. */
  whole?: ((session: FoundSession) => boolean) | undefined
}

/** Finds the sessions that have news, and counts them in the background, one at a time. */
export interface SessionQueue {
  readonly backfill: BackfillProgress
  /** Whether something could not be read, so that the next start has to try again. */
  readonly hasFailed: boolean
  find(sessionId: string): Promise<FoundSession | undefined>
  /** Queues a session, unless it waits already. It is looked up when its turn comes. */
  add(sessionId: string): void
  /** Queues a session once its log is complete, and counts it. */
  addSoon(sessionId: string): void
  addFound(found: FoundSession): void
  addChanged(which?: ChangedSessions): Promise<void>
  /** Queues the sessions that existed before, of which `backfill` tells how many are counted. */
  beginBackfill(which: ChangedSessions): Promise<void>
  endBackfill(): void
  /** Counts the queued sessions. All callers at the same time wait for one run. */
  drain(): Promise<void>
  /** Counts a session before those that are queued. `read`: its events, where they were read already. */
  countNow(found: FoundSession, failure: string, read: Promise<SessionRead>, rewoundAt?: number): Promise<void>
  /**
   * Runs a job after all earlier ones, so that sessions are written one after another. A failed job doesn't stop those
   * behind it.
   */
  inTurn<T>(job: () => Promise<T>): Promise<T>
  forget(sessionIds: Iterable<string>): void
  forgetAll(): void
  /** Completes when the session that is being counted is done. To be called when `closing` is aborted. */
  close(): Promise<void>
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

export function createSessionQueue(options: SessionQueueOptions): SessionQueue {
  const { sources, collector, store, logger, timing, announce, yieldToEventLoop = nextTurn, closing } = options

  /** The sessions that wait to be counted. Null: the session is looked up when its turn comes. */
  const queue = new Map<string, FoundSession | null>()
  const timers = new Map<string, NodeJS.Timeout>()
  /** The sessions of the backfill that are not counted yet. */
  const uncounted = new Set<string>()
  let backfill: BackfillProgress = { done: false, sessionsTotal: 0, sessionsDone: 0 }
  let hasFailed = false
  let draining: Promise<void> | null = null
  let lastJob: Promise<unknown> = Promise.resolve()

  function inTurn<T>(job: () => Promise<T>): Promise<T> {
    const result = lastJob.then(job)
    lastJob = result.catch(() => {})
    return result
  }

  function forget(sessionIds: Iterable<string>) {
    for (const sessionId of sessionIds) {
      clearTimeout(timers.get(sessionId))
      timers.delete(sessionId)
      queue.delete(sessionId)
    }
  }

  async function listFrom(source: SessionSource, since: number | null, id?: string): Promise<SessionListing[]> {
    return timing.timeAsync('list', async () => source.listSessions(since, id))
  }

  async function find(sessionId: string): Promise<FoundSession | undefined> {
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

  /** Queues the sessions that have news, and answers their ids. */
  async function addChanged({ since, force, whole }: ChangedSessions = {}): Promise<string[]> {
    const changed = new Map<string, FoundSession>()
    for (const [index, source] of sources.entries()) {
      try {
        for (const [at, listing] of (await listFrom(source, since?.[index] ?? null)).entries()) {
          if (at % listingsPerPause === listingsPerPause - 1) await yieldToEventLoop()
          if (closing.aborted) return []
          const isCurrent = collector.isCurrent(listing)
          // Most are, after years, and what is known of them need not be read for that.
          if (isCurrent && !force) continue
          const found = collector.find(source, listing)
          if (!found || changed.has(listing.sessionId)) continue
          if (isCurrent && !force?.(found)) continue
          changed.set(listing.sessionId, { ...found, whole: whole?.(found) ?? false })
        }
      } catch (err) {
        hasFailed = true
        logger.warn('insights session listing failed', { err })
      }
    }
    // What was spent in a fork is told from what its original counts already.
    const createdAt = ([, { reference }]: [string, FoundSession]) => reference.createdAt ?? 0
    const added = [...changed]
      .sort((one, other) => createdAt(one) - createdAt(other))
      .filter(([sessionId]) => !queue.get(sessionId))
    for (const [sessionId, found] of added) queue.set(sessionId, found)
    return added.map(([sessionId]) => sessionId)
  }

  function add(sessionId: string) {
    if (!queue.has(sessionId)) queue.set(sessionId, null)
  }

  function drain(): Promise<void> {
    draining ??= run()
    return draining
  }

  async function run() {
    // Whoever adds a session from now on must find this run, or none: it may not end before it is known.
    await Promise.resolve()
    try {
      await countQueued()
    } finally {
      draining = null
    }
  }

  async function countQueued() {
    let done = 0
    /** Sessions that failed once already, and aren't tried a third time. */
    const again = new Set<string>()
    while (queue.size > 0 && !closing.aborted) {
      const [sessionId, job] = queue.entries().next().value!
      queue.delete(sessionId)
      const began = performance.now()
      const found = job ?? (await find(sessionId))
      if (found) await count(found, 'insights session read failed')
      const outdated = store.listOutdated().filter((id) => !again.has(id))
      if (outdated.length > 0) {
        // Before others rely on what it counts.
        const others = [...queue]
        queue.clear()
        for (const id of outdated) queue.set(id, null)
        for (const [id, other] of others) queue.set(id, other)
        for (const id of outdated) again.add(id)
      }
      if (uncounted.delete(sessionId)) backfill = { ...backfill, sessionsDone: backfill.sessionsDone + 1 }
      done += 1
      const isPause = done % sessionsPerPause === 0 && queue.size > 0
      if (isPause) announce()
      if (uncounted.size > 0) await sleep(restFactor * (performance.now() - began), undefined, { ref: false })
      else if (isPause) await yieldToEventLoop()
    }
  }

  async function count(found: FoundSession, failure: string, read?: Promise<SessionRead>, rewoundAt?: number) {
    try {
      await inTurn(async () => {
        if (!closing.aborted) await collector.process(found, read, rewoundAt)
      })
    } catch (err) {
      hasFailed = true
      logger.warn(failure, { sessionId: found.listing.sessionId, err })
    }
  }

  return {
    get backfill() {
      return backfill
    },
    get hasFailed() {
      return hasFailed
    },
    find,
    add,
    addSoon(sessionId) {
      if (closing.aborted) return
      clearTimeout(timers.get(sessionId))
      const timer = setTimeout(() => {
        timers.delete(sessionId)
        add(sessionId)
        void drain().then(() => announce())
      }, turnSettleMs)
      timers.set(sessionId, timer.unref())
    },
    addFound: (found) => void queue.set(found.listing.sessionId, found),
    async addChanged(which) {
      await addChanged(which)
    },
    async beginBackfill(which) {
      backfill = { done: false, sessionsTotal: 0, sessionsDone: 0 }
      for (const sessionId of await addChanged(which)) uncounted.add(sessionId)
      backfill = { ...backfill, sessionsTotal: uncounted.size }
    },
    endBackfill() {
      uncounted.clear()
      backfill = { ...backfill, done: true }
    },
    drain,
    countNow: count,
    inTurn,
    forget,
    forgetAll: () => forget([...timers.keys(), ...queue.keys()]),
    async close() {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
      await draining
      await lastJob
    },
  }
}
