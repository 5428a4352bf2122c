import { detachOrbiter, stopOrbiter } from '../orbiter/orbiter-hosting.ts'
import type { ChatSession } from '../state.ts'
import { closeSession, type TerminateOptions } from './close-session.ts'

/** Ends the session and its agent. Only a session that ends as disconnected leaves an agent in its Orbiter. */
export async function terminate(session: ChatSession, options: TerminateOptions = {}): Promise<void> {
  // The conversation and its queue belong to another object now, or to the next back end.
  if (session.isLetGo) return
  const { silent, retainQueue, asDisconnected, processExiting } = options
  if (session.orbiterBinding && !asDisconnected) return stopOrbiter(session, { silent, retainQueue })
  // An agent in an Orbiter goes on with its turn and its questions without a back end.
  if (session.orbiterBinding && processExiting) return detachOrbiter(session, { immediate: true })
  await closeSession(session, options)
}
