import type { SessionRecord } from '#common/session/record.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function continueSessionAfterReset(_context: ManagerContext, _id: string): Promise<{ queued: boolean }> {
  return unfinished('continueSessionAfterReset')
}

export async function cancelContinueAfterReset(_context: ManagerContext, _id: string): Promise<{ cancelled: boolean }> {
  return unfinished('cancelContinueAfterReset')
}

/** The session ends, so it does not go on by itself when its account's usage resets. */
export function forgetResetWait({ db }: ManagerContext, id: string): void {
  const cutoff = db.getSessionMetadata(id)?.limitCutoff
  if (cutoff?.continueAtReset) db.setSessionLimitCutoff(id, { ...cutoff, continueAtReset: undefined })
}

/** The usage of an account has reset. */
export async function deliverContinuationsAfterReset(
  _context: ManagerContext,
  _adapterId: string,
  _accountSlot: string,
): Promise<'ok' | 'failed'> {
  return unfinished('deliverContinuationsAfterReset')
}

/** Limit continuations that wait in queues, by session id. */
export type HeldLimitContinues = ReadonlyMap<string, { releaseAt: number | null }>

export function limitWaitingOf(
  _context: ManagerContext,
  _record: SessionRecord,
  _row: SessionMetadata | undefined,
  _held: () => HeldLimitContinues,
): SessionRecord['limitWaiting'] {
  return undefined
}
