/*
 * Remembers for each session that its Orbiter's identity could not be established: the first
 * failure sets a time for one recheck, a second puts the matter to rest.
 */
import type { RecoveryRoom } from './recovery-room.ts'

/** An Orbiter of which nobody could tell whether it runs. It is looked at once more, and then left to the user. */
export type IdentityFailure = { incarnationId: string } & ({ phase: 'recheck'; dueAt: number } | { phase: 'rest' })

export function noteIdentityFailure(
  { logger, memory, times }: RecoveryRoom,
  sessionId: string,
  incarnationId: string,
  err: unknown,
): void {
  const before = memory.identityFailures.get(sessionId)
  // Only the same incarnation counts as a repeat: 'a' failing twice goes from 'recheck' to 'rest',
  // but a failure of 'b' after that starts again with 'recheck'.
  if (before?.incarnationId === incarnationId) {
    memory.identityFailures.set(sessionId, { incarnationId, phase: 'rest' })
    const message = 'orbiter identity still could not be established; recovery now waits for the user or a restart'
    logger.warn(message, { sessionId, err })
    return
  }
  const dueAt = Date.now() + times.identityRecheckMs
  memory.identityFailures.set(sessionId, { incarnationId, phase: 'recheck', dueAt })
  const message =
    'orbiter identity could not be established; recovery will check once more, then wait for a restart or the user'
  logger.warn(message, { sessionId, err })
}

/**
 * Afterwards the next failure counts as a first one again, even for the same incarnation.
 */
export function forgetReattachHistory({ hostAgents, memory }: RecoveryRoom, id: string): void {
  memory.identityFailures.delete(id)
  hostAgents.forget(id)
}
