import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isBusy, type SessionState } from '#common/session/state.ts'
import { createOpenFileChecker, type OutputChecker } from './output-liveness.ts'

/** What the watchdog asks of a chat session. */
export interface WatchedSession {
  readonly id: string
  getLiveness(): { state: SessionState }
  probe(): Promise<'alive' | 'dead' | 'unknown'>
  terminate(options: { asDisconnected: boolean; retainQueue: boolean }): Promise<void>
  hasBackgroundWork(): boolean
  probeableOutputPaths(): string[]
  /**
   * Settles work that has ended without a word. Before `awakeSince` the machine slept, so nothing can have given a sign
   * of life.
   */
  reconcileDeferredWork(checker: OutputChecker, now: number, awakeSince: number): Promise<void>
}

/**
 * Looks after sessions whose agent, or whose work in the background, ended without a word: a busy session without a
 * process is marked as disconnected, and work that nothing does any more is settled.
 */
export interface SessionLivenessWatchdog {
  /** Marks the session as disconnected when its agent is gone. Its queued prompts stay. */
  probe(session: WatchedSession): Promise<'alive' | 'dead' | 'unknown'>
  dispose(): void
}

const watchIntervalMs = 15_000
/** The longest normal pause between two looks. After a longer one, the machine has slept. */
const longestPauseMs = 60_000

export function createSessionLivenessWatchdog({
  listSessions,
  logger,
  checker = createOpenFileChecker(logger),
  intervalMs = watchIntervalMs,
}: {
  listSessions: () => Iterable<WatchedSession>
  logger: ScopedLogger
  checker?: OutputChecker
  intervalMs?: number
}): SessionLivenessWatchdog {
  async function probe(session: WatchedSession) {
    const verdict = await session.probe()
    if (verdict === 'dead') {
      logger.warn('probe: child process gone, marking disconnected', { sessionId: session.id })
      await session.terminate({ asDisconnected: true, retainQueue: true })
    }
    return verdict
  }

  /** Looks for the output files of all sessions in one scan of the processes. */
  async function checkTogether(sessions: readonly WatchedSession[]): Promise<OutputChecker> {
    const paths = [...new Set(sessions.flatMap((session) => session.probeableOutputPaths()))]
    if (!checker.checkMany || paths.length === 0) return checker
    try {
      const found = await checker.checkMany(paths)
      return { check: async (path) => found.get(path) ?? checker.check(path) }
    } catch (err) {
      logger.warn('watchdog batched liveness check failed', { err })
      return checker
    }
  }

  let isReconciling = false
  async function reconcile(sessions: readonly WatchedSession[]) {
    // A busy machine may take longer for a scan than until the next tick: then they would pile up, and none would end.
    if (isReconciling) return
    isReconciling = true
    try {
      await reconcileAll(sessions)
    } finally {
      isReconciling = false
    }
  }

  async function reconcileAll(sessions: readonly WatchedSession[]) {
    const shared = await checkTogether(sessions)
    const work = sessions.map((session) =>
      attempt('watchdog deferred-work reconcile failed', session.id, () =>
        session.reconcileDeferredWork(shared, Date.now(), awakeSince),
      ),
    )
    await Promise.all(work)
  }

  async function attempt(failure: string, sessionId: string | undefined, run: () => Promise<unknown>) {
    try {
      await run()
    } catch (err) {
      logger.warn(failure, { sessionId, err })
    }
  }

  let lookedAt = Date.now()
  let awakeSince = lookedAt
  function tick() {
    const now = Date.now()
    if (now - lookedAt > longestPauseMs) awakeSince = now
    lookedAt = now
    const sessions = [...listSessions()]
    const busy = sessions.filter((session) => isBusy(session.getLiveness().state))
    for (const session of busy) void attempt('watchdog probe failed', session.id, () => probe(session))
    return reconcile(sessions.filter((session) => busy.includes(session) || session.hasBackgroundWork()))
  }

  const timer = setInterval(() => {
    void attempt('watchdog deferred-work reconcile failed', undefined, async () => tick())
  }, intervalMs).unref()
  return { probe, dispose: () => clearInterval(timer) }
}
