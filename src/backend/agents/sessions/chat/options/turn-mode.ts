import { emitUpdate } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { modeName } from './organisation-cap.ts'

/** Whoever restricts an agent while it works reads that its turn goes on with the rights it began with, where that is so. */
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
