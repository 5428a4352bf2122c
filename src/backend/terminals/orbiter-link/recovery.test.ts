/*
 * Stores a session's recovery state in a ledger in a temporary folder, first with the lease and
 * then without it, to show what survives a failed write.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { loseTestLease, openTestLedger, scope } from './testing/ledger-fixture.ts'
import { persistOrbiterRecovery, type RecoveryHost } from './recovery.ts'

test('a session keeps its queue even when its state can no longer be stored', () => {
  using folder = temporaryFolder()
  const db = openTestLedger(join(folder.path, 'app.db'))
  const queue: PendingPromptRow[] = [{ promptId: 'p', position: 0, text: 'Next' }]
  const host = {
    logger: { warn: vi.fn<ScopedLogger['warn']>() } as unknown as ScopedLogger,
    orbiterBinding: { db, scope },
    holdsRecoveryWrites: false,
    recoverySnapshot: () => ({ turn: 1 }),
    pendingPromptRows: () => queue,
    // Goes to the same ledger as the full write, but still succeeds once the lease is lost.
    storePendingPrompts: () => db.replaceSessionPendingPrompts(scope.sessionId, queue),
    invalidateRecovery: vi.fn<RecoveryHost['invalidateRecovery']>(),
  } satisfies RecoveryHost

  persistOrbiterRecovery(host)
  expect(db.getOrbiterSession(scope.sessionId)?.recovery).toEqual({ version: 1, state: { turn: 1 } })

  loseTestLease(db)
  // Added after the first store, so only the fallback can have put `q` into the ledger.
  queue.push({ promptId: 'q', position: 1, text: 'And then' })
  const detach = vi.fn<() => void>()
  // The error of the full write comes through, although the fallback succeeds, and only after the
  // host was invalidated and `detach` called.
  expect(() => persistOrbiterRecovery(host, { detach })).toThrow('is not owned by this back end')
  expect(db.getSessionPendingPrompts(scope.sessionId)).toMatchObject(queue)
  expect(host.invalidateRecovery).toHaveBeenCalledTimes(1)
  expect(detach).toHaveBeenCalledTimes(1)
  db.close()
})
