import type { ManagerGround } from '../manager-ground.ts'
import { SessionBusyError } from '../session-errors.ts'

/**
 * Fails when a person has begun to type something into the agent's program. Nobody can read those words, and they would
 * end with the program.
 */
export function assertNoUnsentWords({ live, terminals }: Pick<ManagerGround, 'live' | 'terminals'>, id: string): void {
  const terminal = live.terminal.get(id)
  // A prompt that Orvane has typed there goes on with the session, unlike the words for which one waits.
  if (!terminal || terminal.retainedPrompt?.written) return
  if (terminals.relaunchBlocker(terminal) === 'unsent-text') throw new SessionBusyError('input')
}
