import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { isInFlight } from './pulse.ts'

/** When this page saw a tool call run, in milliseconds. A call that it never saw running has no duration. */
export interface ToolCallObservation {
  firstSeenAt: number
  settledAt?: number
}

/** The observations by session id and call id, because two sessions can use the same call id. */
export type ToolCallObservations = Map<string, ToolCallObservation>

const mostObservations = 5000

const observationKey = (sessionId: string, toolCallId: string) => `${sessionId}:${toolCallId}`

type CallSource = Pick<SessionStreamState, 'messages' | 'deferredToolCalls'>

/** Adds the times of the current build to the observations. */
export function observeToolCallTimes(
  streams: ReadonlyMap<string, CallSource>,
  observations: ToolCallObservations,
  now: number,
): void {
  const observe = (sessionId: string, call: ToolCallEntry) => {
    const key = observationKey(sessionId, call.toolCallId)
    const known = observations.get(key)
    if (known && known.settledAt === undefined && !isInFlight(call)) known.settledAt = now
    if (!known && isInFlight(call)) observations.set(key, { firstSeenAt: now })
  }
  for (const [sessionId, { messages, deferredToolCalls }] of streams) {
    for (const entry of messages) if (entry.type === 'tool_call') observe(sessionId, entry)
    for (const call of deferredToolCalls) observe(sessionId, call)
  }
  const excess = observations.size - mostObservations
  if (excess <= 0) return
  const oldest = [...observations].toSorted(([, a], [, b]) => a.firstSeenAt - b.firstSeenAt).slice(0, excess)
  for (const [key] of oldest) observations.delete(key)
}

export function measuredDuration(
  observations: ToolCallObservations,
  sessionId: string,
  toolCallId: string,
): number | undefined {
  const { firstSeenAt, settledAt } = observations.get(observationKey(sessionId, toolCallId)) ?? {}
  return firstSeenAt !== undefined && settledAt !== undefined ? settledAt - firstSeenAt : undefined
}

export const lastSeenAt = (
  observations: ToolCallObservations,
  sessionId: string,
  toolCallId: string,
): number | undefined => {
  const { firstSeenAt, settledAt } = observations.get(observationKey(sessionId, toolCallId)) ?? {}
  return settledAt ?? firstSeenAt
}
