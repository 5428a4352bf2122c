import { listen } from '#backend/foundation/events/listen.ts'
import type { LaunchParts } from './launch-parts.ts'

export interface SignInWait {
  taskId: string
  adapterId: string
  accountId: string | null
  isAlive: () => boolean
  /** Aborted to end the wait. */
  stopped: AbortSignal
  /**
   * Whether the present state counts. If false, only a change does, because with the present state the agent could not
   * start before.
   */
  checksAtOnce: boolean
}

/**
 * Waits until the agent is signed in. True when it is and the launch is still wanted. It never polls, and leaves no
 * listener behind.
 */
export async function waitForSignIn(
  { events, isSignedIn, logger }: Pick<LaunchParts, 'events' | 'isSignedIn' | 'logger'>,
  { taskId, adapterId, accountId, isAlive, stopped, checksAtOnce }: SignInWait,
): Promise<boolean> {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const endIfDead = () => (isAlive() && !stopped.aborted) || end()
  const check = () =>
    isSignedIn(adapterId, accountId).then(
      (signedIn) => signedIn && end(),
      (err: unknown) => logger.warn('adapter sign-in check failed', { taskId, err }),
    )

  const stopListening = listen(events, {
    'adapter-auth-changed'(change) {
      if (change.adapterId !== adapterId || change.accountId !== accountId) return
      if (change.authenticated === true) end()
      else if (change.authenticated !== false) void check()
    },
    'tasks-changed': endIfDead,
    'task-rows-changed': endIfDead,
  })
  stopped.addEventListener('abort', endIfDead)
  endIfDead()
  if (checksAtOnce) void check()
  await ended
  stopListening()
  stopped.removeEventListener('abort', endIfDead)
  return !stopped.aborted && isAlive()
}
