import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { applySessionUpdate } from '../agent/apply-update.ts'
import type { ChatSession } from '../state.ts'
import { settleWorkTheHostNoLongerLists } from '../work/deferred-work.ts'
import { withWorkSettled } from '../work/work-settlement.ts'

/** What the agent said while a prompt was being handed over. */
export interface BufferedUpdate {
  update: AcpSessionUpdate
  /** Milliseconds. */
  at: number
}

/**
 * The agent has taken the prompt: it stands where the agent repeats it, or in front of all that the agent said
 * meanwhile. The repetition itself is left out.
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

/** Nothing was handed over after all. */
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

/** What the host listed meanwhile was ahead of the updates. */
function settleWork(session: ChatSession): void {
  withWorkSettled(session, () => settleWorkTheHostNoLongerLists(session))
}
