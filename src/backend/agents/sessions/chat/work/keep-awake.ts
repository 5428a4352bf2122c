import type { SessionQuestion } from '#backend/agents/adapters/members/chat.ts'
import type { ChatSession } from '../state.ts'
import { within } from '../within.ts'

/** Whether the agent is about to compact its conversation, and would lose that if it were put to sleep. */
export async function keepAwakeForIdleCompaction(session: ChatSession, now: number): Promise<boolean> {
  const question = session.initializedAdapter.idleCompactionState
  if (!question || session.acpSessionId === undefined) return false
  const reading = await ask(session, question, 'idle compaction state', session.limits.idleCompactionMs)
  if (!reading) return false
  return reading.compacting || (reading.scheduledUntil !== null && reading.scheduledUntil > now)
}

/** Whether the agent has work planned for later. An agent that doesn't say counts as having some. */
export async function hasScheduledWork(session: ChatSession): Promise<boolean> {
  const question = session.initializedAdapter.scheduledWork
  if (!question) return false
  if (session.acpSessionId === undefined) return true
  const reading = await ask(session, question, 'scheduled work', session.limits.scheduledWorkMs)
  return !reading || reading.pending === null || reading.pending > 0
}

/** Asks the agent. Undefined when it gives no answer, or none that can be read. */
async function ask<Reading>(
  session: ChatSession,
  question: SessionQuestion<Reading>,
  what: string,
  ms: number,
): Promise<Reading | undefined> {
  const { connection, acpSessionId: sessionId, logger } = session
  let answer: unknown
  try {
    if (!connection) throw new Error('Session not initialized')
    answer = await within(ms, `${what} request`, connection.request(question.extMethod, { sessionId }))
  } catch (err) {
    logger.debug(`${what} request failed`, { err })
    return undefined
  }
  let reading: Reading | undefined
  try {
    reading = question.parse(answer)
  } catch {
    reading = undefined
  }
  if (reading === undefined) logger.debug(`${what} answer unreadable`)
  return reading
}
