import type { ManagerContext } from '../manager-context.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { endLeftOver, explainBusyOrbiter } from './left-over.ts'

export interface StopOptions {
  /** Cancels a running turn first and gives the agent time to end; otherwise it ends at once. On unless said. */
  grace?: boolean
  /** Tells others of the stop. On unless said. */
  announce?: boolean
  /** The session is meant to end, and is remembered as terminated. */
  deliberate?: boolean
  /** The session goes on with its next prompt. */
  sleeping?: boolean
  /** The user says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
}

/**
 * Every stop of a session comes through here; one that is under way is shared. True when a process was ended. Fails
 * when the end of a process can't be proven.
 */
export function stop(context: ManagerContext, id: string, options: StopOptions = {}): Promise<boolean> {
  const { memory, operations, roster } = context
  const { grace = true, announce = true, deliberate = false, sleeping = false } = options
  if (sleeping && deliberate) throw new Error('A stop is either a sleep or a deliberate end, never both')
  const pending = operations.pending(id, 'stop') as Promise<boolean> | undefined
  if (pending) {
    if (!sleeping) memory.sleepingStops.delete(id)
    if (!grace) operations.extra(id, 'stop')?.hurry()
    return pending
  }

  const hurried = Promise.withResolvers<void>()
  const fence = Symbol('stop')
  let isForced = !grace
  if (sleeping) memory.sleepingStops.add(id)
  // One step later, so that the stop is on record before anything of it can be seen.
  const stopped = Promise.resolve().then(() =>
    run(context, id, options, {
      grace,
      hurried: hurried.promise,
      deliberate,
      fence,
      forceRequested: () => isForced,
    }),
  )
  const completion = finish(context, id, stopped, { announce, fence, release: () => release() })
  const release = operations.track(id, 'stop', completion, {
    hurry() {
      isForced = true
      hurried.resolve()
      forceTerminal(context, id)
    },
  })
  if (announce) roster.requestSessionsChanged()
  return completion
}

async function finish(
  context: ManagerContext,
  id: string,
  stopped: Promise<boolean>,
  { announce, fence, release }: { announce: boolean; fence: symbol; release: () => boolean },
): Promise<boolean> {
  const { logger, memory, operations, roster } = context
  const end = () => {
    if (release()) memory.sleepingStops.delete(id)
    operations.fence.release(id, fence)
  }
  try {
    const hasEnded = await stopped
    end()
    if (announce && hasEnded) roster.emitSessionsChanged()
    return hasEnded
  } catch (err) {
    end()
    try {
      if (announce) broadcastSession(context, id)
    } catch (broadcastError) {
      logger.warn('stop failure broadcast failed', { sessionId: id, err: broadcastError })
    }
    throw err
  }
}

/** A program that is asked to quit may take its time; from here on it gets none. */
function forceTerminal({ agentTerminals, live, logger }: ManagerContext, id: string): void {
  const terminal = live.terminal.get(id)
  if (!agentTerminals || terminal?.expectedExit !== 'stop') return
  agentTerminals
    .closeTerminalAndWait(terminal.terminalId, { force: true })
    .catch((err: unknown) => logger.warn('terminal force-stop escalation failed', { sessionId: id, err }))
}

async function run(context: ManagerContext, id: string, options: StopOptions, stop: StopContext): Promise<boolean> {
  const { agentVersions, live, memory, operations, terminals, track } = context
  const terminal = live.terminal.get(id)
  const endRest = () => endLeftOver(context, id, stop, options.hostAgentConfirmedByUser)
  const isStarting = operations.has(id, 'spawn')
  let hasEnded = !terminal && !isStarting && (await endRest())
  hasEnded = (await stopLive(context, id, stop)) || hasEnded
  if (isStarting && !terminal) {
    // A start that breaks off leaves an agent alone that was running before it.
    await operations.whenSettled(id, ['spawn'])
    hasEnded = (await endRest()) || hasEnded
  }
  if (!hasEnded) return false
  agentVersions.forget(id)
  if (memory.sleepingStops.has(id)) return true
  if (terminal) terminals.reportEnd(terminal)
  else track('sessionTerminated', { agentSessionId: id })
  return true
}

async function stopLive(context: ManagerContext, id: string, stop: StopContext): Promise<boolean> {
  const { db, live } = context
  try {
    return (await live.get(id)?.stop(stop)) ?? false
  } catch (err) {
    const row = db.getSessionMetadata(id)
    throw row ? await explainBusyOrbiter(context, row, err) : err
  }
}
