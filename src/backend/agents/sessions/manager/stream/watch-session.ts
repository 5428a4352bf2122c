import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { StreamRoom } from './stream-room.ts'

export interface SessionWatch extends Disposable {
  /** Resolves when the condition holds; never, if the session ends before. */
  met: Promise<undefined>
}

/** Tests a condition after every change of the session. */
export function watchSession(
  { memory }: Pick<StreamRoom, 'memory'>,
  session: AcpAgentSession,
  condition: () => boolean,
): SessionWatch {
  const { promise: met, resolve } = Promise.withResolvers<undefined>()
  const check = () => {
    if (condition()) resolve(undefined)
  }
  const watches = memory.sessionWatches.get(session) ?? new Set()
  memory.sessionWatches.set(session, watches.add(check))
  check()
  return { met, [Symbol.dispose]: () => void watches.delete(check) }
}
