import type { TerminalPhase } from './start-phase.ts'

/** The panel that covers a terminal while its program starts. */
export interface TerminalOverlayPhase {
  kind: TerminalPhase
  /** The id of the terminal that is being replaced. */
  staleTerminalId?: string | undefined
}

export interface TerminalStartFacts {
  /** A restart or a change of account is running. */
  restarting: boolean
  switchingAccount: boolean
  /** The phase that an action has announced. */
  intent: { kind: TerminalPhase; replacing?: string | undefined } | null
  /** The person works in this view. */
  active: boolean
  /** The session's agent is being started. */
  spawning: boolean
  /** The page has read the list of terminals, and the session's is in it. */
  terminalsLoaded: boolean
  terminalKnown: boolean
  terminalId: string | undefined
  /** The session continues an earlier conversation. */
  resumes: boolean
  terminalExited: boolean
  /** The terminal has shown something. */
  drawn: boolean
  /** The panel has been shown for the longest allowed time. */
  backstopElapsed: boolean
}

/** Decides which panel covers the terminal; `current` is the one that does now. */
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
