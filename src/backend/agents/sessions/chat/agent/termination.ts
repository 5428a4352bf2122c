import { detachOrbiter, stopOrbiter } from '../orbiter/orbiter-hosting.ts'
import { dropEntry, parkedPrompts, releaseSenders } from '../queue/prompt-queue.ts'
import { sweepPendingAttention } from '../questions/sweep.ts'
import { setState } from '../state-changes.ts'
import { closeStream, isOver } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { endTurn } from '../turn/turns.ts'

export interface TerminateOptions {
  /** Doesn't wait for the agent to end by itself. */
  immediate?: boolean
  /** Nobody is told of the change of state. */
  silent?: boolean
  /** The queued prompts stay stored for the next launch. */
  retainQueue?: boolean
  /** The session ends as `disconnected` instead of `terminated`. */
  asDisconnected?: boolean
  /** The back end itself is about to end. */
  processExiting?: boolean
}

/** Ends the session and its agent. Only a session that ends as disconnected leaves an agent in its Orbiter. */
export async function terminate(session: ChatSession, options: TerminateOptions = {}): Promise<void> {
  // The conversation and its queue belong to another object now, or to the next back end.
  if (session.isLetGo) return
  const { immediate, silent, retainQueue, asDisconnected, processExiting } = options
  if (session.orbiterBinding && !asDisconnected) return stopOrbiter(session, { silent, retainQueue })
  // Its turn and its questions go on without a back end.
  if (session.orbiterBinding && processExiting) return detachOrbiter(session, { immediate: true })
  session.stopRequested = true
  if (!isOver(session.state)) {
    session.nativeHookLaunch?.close()
    clearTimeout(session.titleRetryTimer)
    sweepPendingAttention(session, 'terminate')
    const turn = session.inFlightPrompt
    if (turn) {
      endTurn(session)
      turn.givenUp.resolve(undefined)
    }
    if (!session.ephemeralProbe) closeStream(session, 'process')
    if (retainQueue) releaseSenders(session)
    else for (const entry of parkedPrompts(session)) dropEntry(session, entry, 'terminated')
    setState(session, asDisconnected ? 'disconnected' : 'terminated', { silent })
    session.updates.flush()
  }
  session.readyGate.fail(new Error('Session closed'))
  session.connection = null
  session.transport.detach()
  session.mcpServer?.stop()
  session.mcpServer = null
  const binding = session.orbiterBinding
  session.orbiterBinding = undefined
  const ended = session.agentProcess?.end(immediate || processExiting ? 0 : session.limits.exitMs)
  await binding?.detach()
  if (!processExiting) await ended
}
