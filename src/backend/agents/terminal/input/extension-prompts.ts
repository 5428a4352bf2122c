/*
 * Delivers a prompt through the extension inside a terminal program and tells the caller whether
 * another way may still be tried. A timer and `sentPrompt` mark the prompt as in flight during the
 * wait; a refusal takes both back, while an uncertain receipt counts as delivery, since sending
 * again could enter the prompt twice.
 */
import { randomUUID } from 'node:crypto'
import type { SentPrompt } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { withContext } from './prompt-context.ts'

/** Hands a prompt to the program's extension, past its input line. False when the program certainly doesn't have it. */
export async function sendThroughExtension(
  session: TerminalSession,
  prompt: SentPrompt,
  promptId = `orv-${randomUUID()}`,
): Promise<boolean> {
  const { id: sessionId, adapter, run, services, platformSessionId: hostSessionId } = session
  const { hooks, logger, times } = services
  if (!adapter.terminalPromptsByExtension || !hooks.takesInboxPrompts(sessionId)) return false
  const { text, written } = withContext(session, prompt)
  // Checked after the context is added and before anything is marked, so there is nothing to undo.
  if (text.trim() === '') return false

  const markInFlight = () =>
    run.timers.set('extension-prompt', times.inFlightMs, () => services.upward.afterCommit(session))
  markInFlight()
  run.sentPrompt = prompt
  const asUser = !prompt.origin
  const receipt = await hooks.sendInboxPrompt(sessionId, {
    id: promptId,
    text,
    asUser,
    ...(hostSessionId && { hostSessionId }),
  })
  if (receipt === 'not-sent' || receipt === 'dropped') {
    run.timers.clear('extension-prompt')
    run.sentPrompt = undefined
    logger.info('terminal prompt not taken by its extension', { sessionId, receipt })
    return false
  }
  // The full time starts anew with the receipt, but only if the timer still runs. Setting one that
  // ended during the wait would mark a finished prompt as in flight.
  if (run.timers.has('extension-prompt')) markInFlight()
  session.firstTurn = 'delivered'
  if (receipt === 'unknown') {
    logger.warn('terminal prompt reached its extension with no word of whether it entered', { sessionId })
  } else {
    written()
    logger.info('terminal prompt sent through its extension', { sessionId })
  }
  return true
}
