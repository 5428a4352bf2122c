import { isOver } from '#common/session/state.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import { asUnsent, holdBatch } from '../queue/prompt-queue.ts'
import type { InFlightPrompt, QueuedPromptEntry, SteeredPrompt } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'

/**
 * Whether the agent may not have read prompts that came into its turn: some forget them when the turn is cancelled, or
 * when they die.
 */
export function mayHaveUnread(
  { initializedAdapter, lastError }: ChatSession,
  { cancelEpoch, hasFailed, steered }: InFlightPrompt,
): boolean {
  const isCutOff = cancelEpoch !== undefined || hasFailed || lastError?.code === 'process_gone'
  return isCutOff && steered.length > 0 && initializedAdapter.readTurnPrompts !== undefined
}

/** Whether the turn failed before it had begun, so that all that came into it is sent again together. */
export const isRetriedWhole = (turn: InFlightPrompt | null): boolean => turn?.hasFailed === true && !turn.producedOutput

/**
 * Holds the prompts that the agent had not read when its turn was cut off. They aren't sent by themselves, because the
 * person may have meant to stop the agent.
 */
export async function holdUnread(session: ChatSession): Promise<void> {
  const turn = session.unreviewedTurn
  if (!turn) return
  const unread = await findUnread(session, turn)
  // By the time of the next prompt, it may be known what the agent had read.
  if (!unread) return
  // The next back end looks for itself, and who stops the session may have looked already.
  if (session.isLetGo || isOver(session.state) || session.unreviewedTurn !== turn) return
  // The last one first, since each takes back what it has changed in what the agent was told.
  for (const { read } of unread.toReversed()) read.resolve(false)
  const detail = { message: 'The turn was stopped before the agent had read it.', untilNextPrompt: true } as const
  session.transport.runSettlement(() => {
    session.unreviewedTurn = null
    session.transport.persistRecovery()
    holdBatch(
      session,
      unread.map(({ entry }) => asUnsent(entry)),
      detail,
    )
  })
}

/** Keeps the unread prompts of a session that is being stopped in its queue, for the next launch. */
export async function keepUnread(session: ChatSession, graceMs: number): Promise<void> {
  const { agentProcess, inFlightPrompt, initializedAdapter } = session
  if (inFlightPrompt?.steered.length && initializedAdapter.readTurnPrompts) session.unreviewedTurn = inFlightPrompt
  const turn = session.unreviewedTurn
  if (!turn) return
  // The agent may still read until it is gone.
  await agentProcess?.end(graceMs)
  turn.hasAgentEnded = true
  await holdUnread(session)
}

/** The prompts that the agent has not read; undefined when nobody can tell yet. */
async function findUnread(session: ChatSession, turn: InFlightPrompt): Promise<SteeredPrompt[] | undefined> {
  const { entry, steered, isRecovered, hasAgentEnded = false } = turn
  const { acpSessionId, id: sessionId, initializedAdapter, logger } = session
  if (acpSessionId === undefined) return []
  let known: readonly string[] | null | undefined
  try {
    known = await initializedAdapter.readTurnPrompts?.({ env: rebuildLaunchEnv(session), acpSessionId, hasAgentEnded })
  } catch (err) {
    logger.warn('what a cancelled turn had taken in could not be read', { sessionId, err })
  }
  if (!known) return undefined
  const left = [...known]
  /**
   * Whether the agent has read the prompt. Each text that it was told counts for one prompt, and may begin with context
   * that was told beside it.
   */
  const takeKnown = (prompt: QueuedPromptEntry) => {
    const { text } = prompt.merged ?? prompt
    const place = left.findIndex((told) => told.trimEnd().endsWith(text.trimEnd()))
    return place !== -1 && left.splice(place, 1).length > 0
  }
  const isOfTurn = takeKnown(entry)
  // The conversation may have gone on outside of Orvane since, so that the last turn is another one.
  if (isRecovered && hasAgentEnded && known.length > 0 && !isOfTurn) return []
  return steered.filter((prompt) => !takeKnown(prompt.entry))
}
