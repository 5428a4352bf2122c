import type { ManagerGround } from '../manager-ground.ts'
import { SessionClosedError, ShuttingDownError } from '../session-errors.ts'
import type { OperationKind } from './session-operations.ts'

/**
 * Whether a function may go on after a wait: the session is neither deleted nor in other hands, and the back end stays.
 * `session` is the object that it had before the wait, undefined for none; `unless` names operations that make this one
 * pointless.
 */
export function mayGoOn(
  { live, operations }: Pick<ManagerGround, 'live' | 'operations'>,
  id: string,
  session: object | undefined,
  unless: readonly OperationKind[] = [],
): boolean {
  if (operations.isShuttingDown || operations.isDeleted(id)) return false
  return live.get(id)?.session === session && !unless.some((kind) => operations.has(id, kind))
}

/** Fails when no agent may be started for the session. */
export function assertMayStart({ operations }: Pick<ManagerGround, 'operations'>, id: string): void {
  if (operations.isShuttingDown) throw new ShuttingDownError()
  if (operations.isDeleted(id) || operations.fence.has(id)) throw new SessionClosedError()
}

/** Runs right after the current step, unless the back end is shutting down by then. */
export function later(
  { logger, operations }: Pick<ManagerGround, 'logger' | 'operations'>,
  sessionId: string,
  work: () => unknown,
): void {
  queueMicrotask(() => {
    if (operations.isShuttingDown) return
    void attempt(work).catch((err: unknown) => logger.error('follow-up of a session failed', { sessionId, err }))
  })
}

const attempt = async (work: () => unknown) => work()
