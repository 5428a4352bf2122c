import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { applySessionUpdate } from '../agent/apply-update.ts'
import type { ChatSession } from '../state.ts'
import { settleWorkTheHostNoLongerLists } from '../work/deferred-work.ts'
import { withWorkSettled } from '../work/work-settlement.ts'

/** What the agent said while a prompt was being handed over. */
export interface BufferedUpdate {
  update: AcpSessionUpdate
  /** When it was said, in milliseconds. */
  at: number
}

/**
 * Applies the updates that came while a prompt was handed over, once the agent has taken it. The prompt stands where
 * the agent repeats it, or else in front of all of them. The repetition itself is left out.
 */
export function replayAcceptedSteeringUpdates(session: ChatSession, dispatch: () => void): void {
  const buffer = takeBuffer(session)
  const echoAt = buffer.findIndex(({ update }) => isEcho(update))
  const before = buffer.slice(0, Math.max(0, echoAt))
  const after = buffer.slice(Math.max(0, echoAt)).filter(({ update }) => !isEcho(update))
  apply(session, before)
  dispatch()
  apply(session, after)
  settleWork(session)
}

/** Applies the updates that came while a prompt was handed over, when the agent has not taken it. */
export function flushSteeringWindow(session: ChatSession): void {
  if (!session.steeringUpdateBuffer) return
  apply(session, takeBuffer(session))
  settleWork(session)
}

function takeBuffer(session: ChatSession): BufferedUpdate[] {
  const buffer = session.steeringUpdateBuffer ?? []
  session.steeringUpdateBuffer = null
  return buffer
}

const isEcho = (update: AcpSessionUpdate) => update.sessionUpdate === 'user_message_chunk'

function apply(session: ChatSession, updates: BufferedUpdate[]): void {
  for (const { update, at } of updates) applySessionUpdate(session, update, at)
}

/** Settles work by the host's list, which was ahead of the updates that had to wait. */
function settleWork(session: ChatSession): void {
  withWorkSettled(session, () => settleWorkTheHostNoLongerLists(session))
}
