import type { TerminalPhase } from './start-phase.ts'

/** What covers a terminal while its program is on its way. */
export interface TerminalOverlayPhase {
  kind: TerminalPhase
  /** The terminal that the new one takes the place of. */
  staleTerminalId?: string | undefined
}

export interface TerminalStartFacts {
  /** A restart or a switch of the account runs. */
  restarting: boolean
  switchingAccount: boolean
  /** What an action has announced. */
  intent: { kind: TerminalPhase; replacing?: string | undefined } | null
  /** The view is the one that the person works in. */
  active: boolean
  /** The session's agent is being started. */
  spawning: boolean
  /** The page knows the terminals, and among them the session's. */
  terminalsLoaded: boolean
  terminalKnown: boolean
  terminalId: string | undefined
  /** The session goes on with an earlier conversation. */
  resumes: boolean
  terminalExited: boolean
  /** The terminal has shown something. */
  drawn: boolean
  /** The panel has stood there long enough. */
  backstopElapsed: boolean
}

/** Which panel covers the terminal now; `current` is the one that does so already. */
export function terminalOverlayPhase(
  current: TerminalOverlayPhase | null,
  facts: TerminalStartFacts,
): TerminalOverlayPhase | null {
  const { active, intent, restarting, spawning, switchingAccount, terminalId, terminalKnown, terminalsLoaded } = facts
  const isWanted = restarting || intent !== null || (active && (spawning || (terminalsLoaded && !terminalKnown)))
  if (!current && !isWanted) return null
  if (!restarting && !intent && !active) return null

  const kind = restarting
    ? switchingAccount
      ? 'switching'
      : 'restarting'
    : (current?.kind ?? intent?.kind ?? (facts.resumes ? 'resuming' : 'starting'))
  const staleTerminalId = current
    ? (current.staleTerminalId ?? (restarting ? terminalId : undefined))
    : (intent?.replacing ?? (restarting || facts.terminalExited ? terminalId : undefined))
  const phase: TerminalOverlayPhase = { kind, ...(staleTerminalId !== undefined && { staleTerminalId }) }
  if (restarting) return phase

  const isNewKnown = terminalKnown && terminalId !== staleTerminalId
  if (isNewKnown) return facts.drawn || facts.terminalExited || facts.backstopElapsed ? null : phase
  return terminalKnown && !intent && !spawning ? null : phase
}
