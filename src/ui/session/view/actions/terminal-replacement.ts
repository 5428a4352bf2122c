import type { QueryClient } from '@tanstack/react-query'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'

/** Announces that the terminal of a session's agent is about to be replaced. */
export interface TerminalReplacement {
  sessionId: string
  kind: 'restarting' | 'switching'
  /** The id of the terminal that goes. */
  replacing: string | undefined
  /** Rejects when the agent keeps its terminal. */
  done: Promise<void>
}

/** Tells terminal views about a replacement before their terminal ends. */
export const terminalReplacements = new ListenerSet<TerminalReplacement>()

const outcomes = new Map<string, PromiseWithResolvers<void>>()

/** Announces a replacement. Nothing happens for a session without a terminal. */
export function beginReplacement(queryClient: QueryClient, sessionId: string, kind: TerminalReplacement['kind']): void {
  const sessions = cachedSessions(queryClient)
  const session = sessions.find(({ id }) => id === sessionId)
  if (session?.strategy !== 'terminal') return
  const outcome = Promise.withResolvers<void>()
  // The action tells of a failure, also when no view handles this promise.
  outcome.promise.catch(() => {})
  outcomes.set(sessionId, outcome)
  terminalReplacements.call({ sessionId, kind, replacing: session.terminalId, done: outcome.promise })
}

export function endReplacement(sessionId: string, result: { failure?: unknown } = {}): void {
  const outcome = outcomes.get(sessionId)
  outcomes.delete(sessionId)
  if ('failure' in result) outcome?.reject(result.failure)
  else outcome?.resolve()
}
