import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import { asUnsent, holdBatch } from '../queue/prompt-queue.ts'
import type { InFlightPrompt, QueuedPromptEntry } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'
import { isOver } from '../stream.ts'

/**
 * Some agents forget what came into their turn when it is cancelled before they have looked. Such prompts are held: the
 * person meant to stop the agent, and it must not begin again by itself.
 */
export async function holdUnread(session: ChatSession, turn: InFlightPrompt): Promise<void> {
  const { acpSessionId, id: sessionId, initializedAdapter, logger } = session
  const read = initializedAdapter.readTurnPrompts
  if (turn.cancelEpoch === undefined || turn.steered.length === 0 || !read || acpSessionId === undefined) return
  let known: readonly string[] | null
  try {
    known = await read({ env: rebuildLaunchEnv(session), acpSessionId })
  } catch (err) {
    logger.warn('what a cancelled turn had taken in could not be read', { sessionId, err })
    return
  }
  if (!known || isOver(session.state)) return
  // What the agent is told beside a prompt stands in front of its text.
  const isKnown = (entry: QueuedPromptEntry) => {
    const { text } = entry.merged ?? entry
    return known.some((told) => told.trimEnd().endsWith(text.trimEnd()))
  }
  const unread = turn.steered.filter(({ entry }) => !isKnown(entry))
  if (unread.length === 0) return
  // The last one first, since each takes back what it has changed in what the agent was told.
  for (const { read } of unread.toReversed()) read.resolve(false)
  const detail = { message: 'The turn was stopped before the agent had read it.', untilNextPrompt: true } as const
  session.transport.runSettlement(() => {
    holdBatch(
      session,
      unread.map(({ entry }) => asUnsent(entry)),
      detail,
    )
  })
}
