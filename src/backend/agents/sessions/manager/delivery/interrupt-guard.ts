import { isBusy } from '#common/session/state.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { SessionClosedError, TerminalPromptRejectedError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'

/**
 * Fails when the interrupt key could do harm in the session's terminal. False when nothing has to make room, because
 * the new prompt waits behind a staged one anyway.
 */
export function assertMayInterrupt(
  { operations, terminals }: Pick<DeliveryRoom, 'operations' | 'terminals'>,
  session: TerminalAgentSession,
  mode: 'interrupt-and-send' | 'cancel',
): boolean {
  const { id, activityConfirmed } = session
  if (!operations.owns(id, session) || operations.isDeleted(id)) throw new SessionClosedError()
  // The prompt waits behind the one that is staged, so nothing has to make room for it.
  if (mode === 'interrupt-and-send' && activityConfirmed && terminals.stagedPromptAhead(session) !== 'none')
    return false
  if (session.isBlocked || session.processConfirmedGone) {
    throw new TerminalPromptRejectedError(
      'interrupt_blocked',
      'The interrupt was not sent. Resolve the terminal request or reconnect its process first.',
    )
  }
  if (!activityConfirmed && !(mode === 'cancel' && isBusy(session.state))) {
    throw new TerminalPromptRejectedError(
      'activity_unconfirmed',
      'Orvane cannot confirm whether this terminal is running a turn, so it did not send the interrupt key. Open the terminal to inspect it, or retry after its activity is confirmed.',
    )
  }
  return true
}
