import type { HeldTerminalSend } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { activityOf, mayBeAsking } from '../activity/program-activity.ts'
import { commitTerminalState } from '../states/commit.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { stagedPromptAhead } from './staged-prompt.ts'

/** Messages that nobody waits for. They give way to the person at the terminal, and then go in their order. */

export function isInputOccupied(session: TerminalSession): boolean {
  const { sendingHeld, heldUnattended } = session
  if (sendingHeld === 'forced') return activityOf(session) === 'asking'
  return isLineTaken(session) || (!sendingHeld && heldUnattended.length > 0)
}

function isLineTaken(session: TerminalSession): boolean {
  const { run, retainedPrompt } = session
  // What Orvane is typing right now is on the line too, but only for a moment.
  const isOwnText = run.draftFromEscape || retainedPrompt?.written === true
  return (run.draftLine.dirty && !isOwnText) || mayBeAsking(activityOf(session))
}

export function holdUnattendedSend(session: TerminalSession, held: HeldTerminalSend, atHead: boolean): void {
  session.heldUnattended = atHead ? [held, ...session.heldUnattended] : [...session.heldUnattended, held]
  commitTerminalState(session)
}

export function dropHeldSends(session: TerminalSession): void {
  for (const held of session.heldUnattended.splice(0)) held.drop()
}

/**
 * Sends the next held message, and then the others. `forced`: the person wants them sent whatever stands on the line.
 * False when none could go.
 */
export async function drainHeldUnattendedSends(session: TerminalSession, forced = false): Promise<boolean> {
  if (!session.isRunning) dropHeldSends(session)
  const isBlocked =
    (forced ? activityOf(session) === 'asking' : isLineTaken(session)) || stagedPromptAhead(session) !== 'none'
  const held = session.sendingHeld || isBlocked ? undefined : session.heldUnattended.shift()
  if (!held) return false
  session.sendingHeld = forced ? 'forced' : 'plain'
  commitTerminalState(session)
  try {
    await held.send()
  } finally {
    session.sendingHeld = undefined
    commitTerminalState(session)
  }
  return true
}
