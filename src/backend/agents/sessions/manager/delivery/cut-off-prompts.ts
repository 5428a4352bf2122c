import { runsInTerminal } from '../records/resumable.ts'
import type { BegunPrompt } from '../prompts/begun-prompts.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { sendPrompt } from './send-prompt.ts'
import { holdUnattendedTerminalSend, reportDropToSender } from './terminal-delivery.ts'

/**
 * Goes on with prompts that the last back end was cut off in: those for sessions whose agents it was still starting,
 * and those that terminals held back.
 */
export async function resumeCutOffPrompts(room: DeliveryRoom): Promise<void> {
  const { db, logger, operations } = room
  const launches = new Set(db.listCutOffWork('launch').map(({ id }) => id))
  const resume = async (begun: BegunPrompt) => {
    const { sessionId, prompt } = begun
    try {
      // A launch that was cut off, too, brings its own prompt.
      if (!launches.has(sessionId) && isWaiting(room, begun)) {
        await sendPrompt(room, sessionId, prompt)
      }
    } catch (err) {
      logger.warn('a prompt that was cut off could not go on', { sessionId, err })
    }
    if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(prompt.promptId)
  }
  const begun = db.listCutOffWork<BegunPrompt>('prompt').map(({ details }) => details)
  for (const prompt of begun) if (prompt.isHeld) holdAgain(room, prompt)
  await Promise.all(begun.filter(({ isHeld }) => !isHeld).map(resume))
}

/**
 * Has a terminal hold the prompt back again. If its program has ended with the last back end, the sender is told that
 * the prompt was dropped.
 */
function holdAgain(room: DeliveryRoom, { sessionId, prompt }: BegunPrompt): void {
  const { db, launching, live } = room
  const terminal = live.terminal.get(sessionId)
  if (terminal) return holdUnattendedTerminalSend(room, terminal, prompt, (held) => sendPrompt(room, sessionId, held))
  const { adapterId = '' } = db.getSessionMetadata(sessionId) ?? {}
  db.endBegunWork(prompt.promptId)
  reportDropToSender(room, sessionId, launching.getAdapterMap().get(adapterId)?.name ?? adapterId, prompt)
}

/**
 * Whether the prompt still waits to be sent. One that was not stored yet is still with its sender, and one that an
 * agent may have had is not sent again.
 */
function isWaiting(room: DeliveryRoom, { sessionId, prompt: { promptId } }: BegunPrompt): boolean {
  const { db, live, terminals } = room
  const row = db.getSessionMetadata(sessionId)
  if (!row || row.archived || live.terminal.has(sessionId)) return false
  if (runsInTerminal(room, row)) return terminals.keepsUnsentPrompt(sessionId, promptId)
  return db.getSessionPendingPrompts(sessionId).some((waiting) => waiting.promptId === promptId)
}
