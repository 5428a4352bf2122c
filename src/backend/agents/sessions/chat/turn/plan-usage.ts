/*
 * Asks the agent over its open connection for the plan's usage and sorts what comes back into a
 * `PlanUsageReading`. Failures become kinds instead of exceptions, and an agent that doesn't know
 * the method is remembered on the session and not asked again.
 */
import type { UsageReading } from '#common/agents/usage.ts'
import { recordOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import { isOver } from '#common/session/state.ts'
import type { ChatSession } from '../state.ts'
import { within } from '../within.ts'

export type PlanUsageReading =
  | { kind: 'unsupported' | 'failed' | 'unreadable' | 'none' }
  | { kind: 'reading'; reading: UsageReading }

/** Asks the agent how much of its account's plan is used. */
export async function readPlanUsage(session: ChatSession): Promise<PlanUsageReading> {
  const { initializedAdapter, acpSessionId, connection, state, logger } = session
  const question = initializedAdapter.sessionPlanUsage
  if (!question || session.planUsageUnsupported) return { kind: 'unsupported' }
  const canAnswer = state !== 'spawning' && state !== 'errored' && !isOver(state)
  if (acpSessionId === undefined || !connection || !canAnswer) return { kind: 'failed' }

  let answer: unknown
  try {
    const request = connection.request(question.extMethod, { sessionId: acpSessionId })
    answer = await within(session.limits.planUsageMs, 'plan usage request', request)
  } catch (err) {
    logger.debug('plan usage request failed', { err })
    // Only "method not found" is lasting. A timeout or any other error gives 'failed', and the
    // next call asks again.
    if (recordOf(err)?.code !== rpcCodes.methodNotFound) return { kind: 'failed' }
    session.planUsageUnsupported = true
    return { kind: 'unsupported' }
  }
  // Null and undefined differ here: null from `parse` means that there is nothing to report,
  // undefined that the answer made no sense, just as when `parse` throws.
  let reading: UsageReading | null | undefined
  try {
    reading = question.parse(answer)
  } catch {
    reading = undefined
  }
  if (reading === undefined) {
    logger.debug('plan usage answer unreadable')
    return { kind: 'unreadable' }
  }
  return reading === null ? { kind: 'none' } : { kind: 'reading', reading }
}
