import { isOver } from '#common/session/state.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import { asUnsent, holdBatch } from '../queue/prompt-queue.ts'
import type { InFlightPrompt, QueuedPromptEntry, SteeredPrompt } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'

/** Some agents forget what came into their turn when it is cancelled, or when they die, before they have looked. */
export function mayHaveUnread(
  { initializedAdapter, lastError }: ChatSession,
  { cancelEpoch, hasFailed, steered }: InFlightPrompt,
): boolean {
  const isCutOff = cancelEpoch !== undefined || hasFailed || lastError?.code === 'process_gone'
  return isCutOff && steered.length > 0 && initializedAdapter.readTurnPrompts !== undefined
}

/** The turn failed before it had begun, so all that came into it is sent again together. */
export const isRetriedWhole = (turn: InFlightPrompt | null): boolean => turn?.hasFailed === true && !turn.producedOutput

/**
 * Holds what the agent had not read when its turn was cut off: the person may have meant to stop the agent, and it must not
 * begin again by itself.
 */
export async function holdUnread(session: ChatSession): Promise<void> {
  const turn = session.unreviewedTurn
  if (!turn) return
  const unread = await findUnread(session, turn)
  // It may be known by the time of the next prompt.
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

/** The same for a session that is being stopped: the next launch finds in the queue what its agent had not read. */
export async function keepUnread(session: ChatSession, graceMs: number): Promise<void> {
  const { agentProcess, inFlightPrompt, initializedAdapter } = session
  if (inFlightPrompt?.steered.length && initializedAdapter.readTurnPrompts) session.unreviewedTurn = inFlightPrompt
  const turn = session.unreviewedTurn
  if (!turn) return
  // It may still read until it is gone.
  await agentProcess?.end(graceMs)
  turn.hasAgentEnded = true
  await holdUnread(session)
}

/** Undefined when nobody can tell yet. */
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
  /** Each of them stands for one prompt. What the agent is told beside it stands in front of its text. */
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
