/*
 * Sets up a ledger for tests in which the owner named by `scope` holds the lease of a single
 * session. `openTestLedger` has to come first, since `loseTestLease` names that owner as the one
 * to be replaced.
 */
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'

export const scope: OrbiterScope = { sessionId: 'session', incarnationId: 'incarnation', ownerToken: 'owner' }

/**
 * Takes its token from `scope`, so that calls made with `scope` match the lease. The same object
 * later serves as the expected owner, which is why it is built once.
 */
const owner = { pid: 1, startIdentity: 'linux:boot:1', token: scope.ownerToken, acquiredAt: new Date().toISOString() }

/** For tests: a database with one Orbiter that this back end drives. */
export function openTestLedger(path: string): AppDatabase {
  const database = openAppDatabase(path)
  const { sessionId, incarnationId } = scope
  database.insertOrbiterSession({
    sessionId,
    incarnationId,
    endpoint: '/s',
    bearerToken: 'token',
    installId: 'install',
    orbiter: { pid: 1, startIdentity: 'linux:boot:1' },
    runtimeRefs: [],
    recovery: { version: 1, state: {} },
    now: new Date().toISOString(),
  })
  database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner })
  return database
}

/** Gives the Orbiter to another back end. */
export function loseTestLease(database: AppDatabase): void {
  const { sessionId, incarnationId } = scope
  database.acquireOrbiterOwnerLease({
    sessionId,
    incarnationId,
    owner: { ...owner, token: 'other' },
    expectedOwner: owner,
  })
}
