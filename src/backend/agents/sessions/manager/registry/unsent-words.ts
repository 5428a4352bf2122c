import type { ManagerGround } from '../manager-ground.ts'
import { SessionBusyError } from '../session-errors.ts'

/** Nobody can read the words that a person has begun to type into an agent's program: they end with it. */
export function assertNoUnsentWords({ live, terminals }: Pick<ManagerGround, 'live' | 'terminals'>, id: string): void {
  const terminal = live.terminal.get(id)
  // A prompt that Orvane has typed there goes on with the session, unlike the words for which one waits.
  if (!terminal || terminal.retainedPrompt?.written) return
  if (terminals.relaunchBlocker(terminal) === 'unsent-text') throw new SessionBusyError('input')
}
