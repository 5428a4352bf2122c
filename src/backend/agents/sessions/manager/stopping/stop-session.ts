import type { StopContext } from '../registry/live-sessions.ts'
import { killOrbiter } from './direct-kill.ts'
import { allow } from './grace.ts'
import { noteStopTime } from './stop-times.ts'
import { endLeftOver, explainBusyOrbiter } from './left-over.ts'
import type { StoppingRoom } from './stopping-room.ts'

export interface StopOptions {
  /** Cancels a running turn first and gives the agent time to end; otherwise it ends at once. On by default. */
  grace?: boolean
  /** Tells others of the stop. On by default. */
  announce?: boolean
  /** The session is meant to end, and is remembered as terminated. */
  deliberate?: boolean
  /** The session sleeps, and goes on with its next prompt. */
  sleeping?: boolean
  /** What waits to be sent stays for the session's next agent. On by default. */
  keepsQueue?: boolean
  /** The user says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
}

/**
 * Stops a session; every stop comes through here, and one that is under way is shared. True when a process was ended.
 * Fails when the end of a process can't be proven.
 */
export function stop(room: StoppingRoom, id: string, options: StopOptions = {}): Promise<boolean> {
  const { operations, roster } = room
  const { grace = true, announce = true, deliberate = false, sleeping = false, keepsQueue = true } = options
  if (sleeping && deliberate) throw new Error('A stop is either a sleep or a deliberate end, never both')
  const pending = operations.pending(id, 'stop') as Promise<boolean> | undefined
  if (pending) {
    if (!sleeping) operations.drop(id, 'sleep')
    if (!grace) operations.extra(id, 'stop')?.hurry()
    return pending
  }

  const hurried = Promise.withResolvers<void>()
  const fence = Symbol('stop')
  let isForced = !grace
  if (sleeping) operations.begin(id, 'sleep')
  // One step later, so that the stop is on record before anything of it can be seen.
  const stopped = Promise.resolve().then(() =>
    run(room, id, options, {
      grace,
      hurried: hurried.promise,
      deliberate,
      keepsQueue,
      fence,
      forceRequested: () => isForced,
    }),
  )
  const completion = finish(room, id, stopped, { announce, fence, release: () => release() })
  const release = operations.track(id, 'stop', completion, {
    hurry() {
      isForced = true
      hurried.resolve()
      forceTerminal(room, id)
    },
  })
  if (isForced) hurried.resolve()
  void hurried.promise.then(() => killIfStuck(room, id, completion))
  if (announce) roster.requestSessionsChanged()
  return completion
}

async function finish(
  { logger, operations, records, roster }: StoppingRoom,
  id: string,
  stopped: Promise<boolean>,
  { announce, fence, release }: { announce: boolean; fence: symbol; release: () => boolean },
): Promise<boolean> {
  const end = () => {
    if (release()) operations.drop(id, 'sleep')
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
      if (announce) records.broadcastSession(id)
    } catch (broadcastError) {
      logger.warn('stop failure broadcast failed', { sessionId: id, err: broadcastError })
    }
    throw err
  }
}

export const isStopping = ({ operations }: StoppingRoom, id: string): boolean => operations.has(id, 'stop')

/** Kills an Orbiter that carries out no order because it is frozen. The stop that waits for it then finds it gone. */
async function killIfStuck(room: StoppingRoom, id: string, stopped: Promise<unknown>): Promise<void> {
  const { logger, operations, orbiters, times } = room
  try {
    await allow(times.forcedStopMs, stopped)
    const record = operations.pending(id, 'stop') === stopped ? orbiters?.getExisting(id) : undefined
    if (!record || (await orbiters?.orbiterLiveness(record)) !== 'alive') return
    logger.warn('an orbiter did not carry out a forced stop; killing it', { sessionId: id })
    await killOrbiter(room, record)
  } catch (err) {
    logger.warn('killing an orbiter after a forced stop failed', { sessionId: id, err })
  }
}

/** Ends a program at once that was asked to quit and takes its time. */
function forceTerminal({ agentTerminals, live, logger }: StoppingRoom, id: string): void {
  const terminal = live.terminal.get(id)
  if (terminal?.expectedExit !== 'stop') return
  agentTerminals
    .closeTerminalAndWait(terminal.terminalId, { force: true })
    .catch((err: unknown) => logger.warn('terminal force-stop escalation failed', { sessionId: id, err }))
}

async function run(room: StoppingRoom, id: string, options: StopOptions, stop: StopContext): Promise<boolean> {
  const { agentVersions, inbox, live, operations, terminals, track } = room
  const terminal = live.terminal.get(id)
  // The session was to go on by itself.
  const isInLine = inbox.turns.waitsFor(id) !== undefined
  if (stop.deliberate) inbox.turns.letGo(id)
  const endRest = () => endLeftOver(room, id, stop, options.hostAgentConfirmedByUser)
  const isStarting = operations.has(id, 'admission') || operations.has(id, 'spawn')
  operations.extra(id, 'admission')?.stop()
  let hasEnded = !terminal && !isStarting && (await endRest())
  hasEnded = (await stopLive(room, id, stop)) || hasEnded
  if (isStarting && !terminal) {
    // A start that breaks off leaves an agent alone that was running before it.
    await operations.whenSettled(id, ['admission', 'spawn'])
    const isInTerminal = live.terminal.has(id)
    hasEnded = (await stopLive(room, id, stop)) || hasEnded
    hasEnded = (!isInTerminal && (await endRest())) || hasEnded
  }
  if ((isInLine || (isStarting && !terminal)) && stop.deliberate && !live.has(id)) noteUnstartedEnd(room, id)
  if (!hasEnded) return false
  agentVersions.forget(id)
  if (operations.has(id, 'sleep')) return true
  if (terminal) terminals.reportEnd(terminal)
  else track?.('sessionTerminated', { agentSessionId: id })
  return true
}

/** Stores the end of a session that never had an object which could have stored it. */
function noteUnstartedEnd(room: StoppingRoom, id: string): void {
  const { db, records } = room
  if (!db.getSessionMetadata(id)) return
  db.updateSessionMetadata(id, { lastState: 'terminated' })
  noteStopTime(room, id, true)
  records.broadcastSession(id)
}

async function stopLive(room: StoppingRoom, id: string, stop: StopContext): Promise<boolean> {
  const { db, live } = room
  try {
    return (await live.get(id)?.stop(stop)) ?? false
  } catch (err) {
    const row = db.getSessionMetadata(id)
    throw row ? await explainBusyOrbiter(room, row, err) : err
  }
}
