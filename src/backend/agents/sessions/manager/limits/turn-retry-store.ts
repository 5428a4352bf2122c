/*
 * Records the waiting or ended retry of each session in the database, and holds the ended ones in
 * memory too, because `endedFor` answers from memory alone. Memory changes before the row does,
 * and a write that fails is logged, not thrown. After a start `endWaitingAfterRestart` has to run
 * before `endedFor` can know of earlier ends: it reads all rows back and turns each retry that
 * still waited into an ended one.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { StoredTurnRetry } from '#backend/storage/tables/session-facts.ts'
import type { EndedTurnRetry } from '#common/session/record.ts'
import type { SessionStates } from '../registry/session-states.ts'

export type WaitingTurnRetry = Omit<Extract<StoredTurnRetry, { phase: 'pending' }>, 'phase'>

/** Keeps the retry of each session's failed turn on its row, and how the last one ended until somebody has seen it. */
export interface TurnRetryStore {
  endedFor(sessionId: string): EndedTurnRetry | undefined
  storePending(sessionId: string, waiting: WaitingTurnRetry): void
  storeEnded(sessionId: string, ended: EndedTurnRetry): void
  clearPending(sessionId: string): void
  /** Forgets how the last retries ended. False when there was nothing to forget. */
  clearEnded(sessionId: string): boolean
  forget(sessionId: string): void
  /** Ends the retries that waited: no wait survives its back end. `at` is an ISO time. */
  endWaitingAfterRestart(at: string): { sessionId: string; ended: EndedTurnRetry }[]
}

type Rows = Pick<AppDatabase, 'clearSessionTurnRetry' | 'listSessionTurnRetries' | 'setSessionTurnRetry'>

export function createTurnRetryStore({
  db,
  logger,
  states,
}: {
  db: Rows
  logger: ScopedLogger
  states: SessionStates
}): TurnRetryStore {
  const endedRetries = states.field<EndedTurnRetry>('endedRetries')

  // A database error stays in here, so the caller goes on and memory keeps the new state. Only the
  // row is then behind.
  function save(sessionId: string, what: 'wait' | 'end', write: () => unknown): void {
    try {
      write()
    } catch (err) {
      logger.warn(`turn retry ${what} not saved`, { sessionId, err })
    }
  }

  function storeEnded(sessionId: string, ended: EndedTurnRetry): void {
    endedRetries.set(sessionId, ended)
    save(sessionId, 'end', () => db.setSessionTurnRetry(sessionId, { phase: 'ended', ...ended }))
  }

  return {
    endedFor: (sessionId) => endedRetries.get(sessionId),
    storePending(sessionId, waiting) {
      endedRetries.delete(sessionId)
      save(sessionId, 'wait', () => db.setSessionTurnRetry(sessionId, { phase: 'pending', ...waiting }))
    },
    storeEnded,
    clearPending: (sessionId) => save(sessionId, 'wait', () => db.clearSessionTurnRetry(sessionId, 'pending')),
    clearEnded(sessionId) {
      // Without an ended retry in memory the row isn't touched, and the caller learns that it has
      // nothing to announce.
      if (!endedRetries.delete(sessionId)) return false
      save(sessionId, 'end', () => db.clearSessionTurnRetry(sessionId, 'ended'))
      return true
    },
    forget(sessionId) {
      endedRetries.delete(sessionId)
      save(sessionId, 'end', () => db.clearSessionTurnRetry(sessionId))
    },
    endWaitingAfterRestart(at) {
      return db.listSessionTurnRetries().flatMap(({ sessionId, retry }) => {
        if (retry.phase === 'ended') {
          // An end from an earlier run is only loaded into memory. Returning it would make the
          // caller report it a second time.
          const { phase: _, ...ended } = retry
          endedRetries.set(sessionId, ended)
          return []
        }
        const { attempt, kind } = retry
        // The retry that waited was never sent, so it doesn't count: with `attempt` 3, two were
        // tried.
        const ended = { reason: 'restart' as const, tries: attempt - 1, at, ...(kind && { failure: kind }) }
        storeEnded(sessionId, ended)
        return [{ sessionId, ended }]
      })
    },
  }
}
