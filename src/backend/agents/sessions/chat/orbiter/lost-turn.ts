import { isOver } from '#common/session/state.ts'
import { abandonmentOf, requestMarkOf, type RequestMark } from '#backend/agents/sessions/tracking/request-marks.ts'
import { reviewCutOffTurn } from '../queue/prompt-dispatch.ts'
import type { ChatLaunchOptions } from '../session-launch.ts'
import type { ChatSession } from '../state.ts'
import { closesTurn, emitUpdate, opensTurn } from '../stream.ts'
import { readRecoverySnapshot, restoredTurn } from './recovery-snapshot.ts'

/**
 * By how much an agent's record of its prompt may be later than the sending. A prompt that it has later than the turn's
 * end would be a new one.
 */
const settlingMs = 60_000

/**
 * Closes a turn that an agent has left open in the transcript. Whoever ends an agent does that, but it may have been
 * gone before anybody could, as when the machine was switched off. Call it before another agent is started.
 */
export async function settleLostTurn(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { persistedUpdates } = session
  const last = persistedUpdates.findLast(({ update }) => closesTurn(update) || opensTurn(update))
  if (!last || closesTurn(last.update) || options.resumeMode === 'fork') return
  await reviewFollowUps(session, options)
  if (isOver(session.state)) return
  const open = new Map<string, RequestMark>()
  for (const { update } of persistedUpdates) {
    const mark = requestMarkOf(update)
    if (mark?.opens) open.set(mark.requestId, mark)
    else if (mark) open.delete(mark.requestId)
  }
  // Since then nobody has worked, or been waited for, and the insights count both.
  const endedAt = Math.min(Date.now(), Date.parse(persistedUpdates.at(-1)!.at) + settlingMs)
  for (const mark of open.values()) emitUpdate(session, abandonmentOf(mark), endedAt)
  emitUpdate(session, { type: 'turn_closed', scope: 'process', outcome: 'failed' }, endedAt)
}

/** Finds the prompts that had come into a lost turn and that its agent had not read yet. */
async function reviewFollowUps(session: ChatSession, { resumeHandle }: ChatLaunchOptions): Promise<void> {
  const { id, initializedAdapter: adapter, services } = session
  const turn = readRecoverySnapshot(services.orbiters?.getExisting(id)?.recovery.state)?.turn
  if (!turn?.steered?.length || !adapter.readTurnPrompts || resumeHandle === undefined) return
  session.acpSessionId = resumeHandle
  session.unreviewedTurn = Object.assign(restoredTurn(turn), { hasAgentEnded: true } as const)
  await reviewCutOffTurn(session)
}
