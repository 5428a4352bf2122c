import { isOver } from '#common/session/state.ts'
import { sweepPendingAttention } from '../questions/sweep.ts'
import { releaseSenders, parkedPrompts, dropEntry } from '../queue/prompt-queue.ts'
import { setState } from '../state-changes.ts'
import { ChatSession } from '../state.ts'
import { closeStream } from '../stream.ts'
import { endTurn } from '../turn/turns.ts'
import { keepUnread } from '../turn/unread-prompts.ts'

export interface TerminateOptions {
  /** Forces the agent to end, without waiting for it to do so by itself. */
  immediate?: boolean
  /** The change of state is not announced. */
  silent?: boolean
  /** The queued prompts stay stored for the next launch. */
  retainQueue?: boolean
  /** The session ends as `disconnected` instead of `terminated`. */
  asDisconnected?: boolean
  /** The back end itself is about to end. */
  processExiting?: boolean
}

/** Ends the session, and an agent that is its own child. An Orbiter was stopped before, or is left running. */
export async function closeSession(session: ChatSession, options: TerminateOptions): Promise<void> {
  const { immediate, silent, retainQueue, asDisconnected, processExiting } = options
  session.stopRequested = true
  const graceMs = immediate || processExiting ? 0 : session.limits.exitMs
  // The end of the back end waits for nothing, and an agent that is left running goes on to read.
  if (retainQueue && !processExiting && !asDisconnected) await keepUnread(session, graceMs)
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
  const ended = session.agentProcess?.end(graceMs)
  await binding?.detach()
  if (!processExiting) await ended
}
