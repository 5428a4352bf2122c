import { emitUpdate } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { modeName } from './organisation-cap.ts'

/**
 * Tells the user when a new mode doesn't hold for the running turn: whoever restricts an agent while it works must know
 * that the turn goes on with the rights it began with.
 */
export function reportModeOfTurn(session: ChatSession): void {
  const { initializedAdapter, adapterName: agent, inFlightPrompt, turnStartModeId, currentModeId, state } = session
  const { holdsForTurn, modes } = initializedAdapter.modeLevels ?? {}
  if (!holdsForTurn || !inFlightPrompt || turnStartModeId === undefined || currentModeId === undefined) return
  const [before, now] = [modes?.[turnStartModeId], modes?.[currentModeId]]
  if (!before || !now || now.rank >= before.rank) return
  const mode = modeName(session, turnStartModeId)
  emitUpdate(session, {
    type: 'status',
    state,
    message: `${agent} stays in ${mode} until this turn ends. Stop the turn to restrict it at once.`,
    notice: { kind: 'turn_keeps_mode', agent, mode },
  })
}
