import type { QueryClient } from '@tanstack/react-query'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'

/** An agent in a terminal is about to get another one. */
export interface TerminalReplacement {
  sessionId: string
  kind: 'restarting' | 'switching'
  /** The id of the terminal that goes. */
  replacing: string | undefined
  /** Fails when the agent stays where it is. */
  done: Promise<void>
}

/** Terminal views hear of it before their terminal ends. */
export const terminalReplacements = new ListenerSet<TerminalReplacement>()

const outcomes = new Map<string, PromiseWithResolvers<void>>()

/** Does nothing for a session that runs in no terminal. */
export function beginReplacement(queryClient: QueryClient, sessionId: string, kind: TerminalReplacement['kind']): void {
  const sessions = cachedSessions(queryClient)
  const session = sessions.find(({ id }) => id === sessionId)
  if (session?.strategy !== 'terminal') return
  const outcome = Promise.withResolvers<void>()
  // Whether a view shows the failure is its own affair; the action tells of it anyway.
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
