import type { TableContext } from '../table-context.ts'

/** Names one incarnation of an Orbiter, and proves that the caller owns it. */
export interface OrbiterScope {
  sessionId: string
  incarnationId: string
  ownerToken: string
}

export interface LedgerTransaction {
  /**
   * Runs `fn` in a transaction of its own. It must not be part of a larger one, and nothing in it may be asynchronous.
   */
  run: <T>(fn: () => T) => T
  /** `run` for the owner of an incarnation. For anyone else nothing is changed. */
  runOwned: <T>(scope: OrbiterScope, fn: () => T) => T
}

export function createLedgerTransaction({ db, transaction }: TableContext): LedgerTransaction {
  const selectOwned = db.prepare(
    'SELECT 1 FROM keeper_sessions WHERE session_id = ? AND incarnation_id = ? AND owner_token = ?',
  )

  function run<T>(fn: () => T): T {
    if (db.isTransaction) throw new Error('orbiter transactions must not nest')
    return transaction(() => {
      const result = fn()
      if (isPromiseLike(result)) throw new Error('orbiter transactions must be synchronous')
      return result
    })
  }

  return {
    run,
    runOwned: ({ sessionId, incarnationId, ownerToken }, fn) =>
      run(() => {
        if (!selectOwned.get(sessionId, incarnationId, ownerToken)) {
          throw new Error(`orbiter incarnation ${incarnationId} of ${sessionId} is not owned by this back end`)
        }
        return fn()
      }),
  }
}

function isPromiseLike(value: unknown): boolean {
  return typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function'
}
