import type { ManagerContext } from '../manager-context.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { unfinished } from '../unfinished.ts'

/** Fails when the interrupt key could do harm in the session's terminal. */
export function assertMayInterrupt(
  _context: ManagerContext,
  _session: TerminalAgentSession,
  _mode: 'interrupt-and-send' | 'cancel',
): void {
  unfinished('assertMayInterrupt')
}
