import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { isBusy, isResting } from '#common/session/state.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { hasConversation } from '../records/stored-conversation.ts'
import { hasOutsideTurns } from '../records/terminal-turns.ts'
import { assertNotOutside } from '../registry/outside-conversations.ts'
import { replaceAgent } from '../registry/replace-agent.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { assertNoUnsentWords } from '../registry/unsent-words.ts'
import { SessionBusyError, SessionClosedError, SessionNotFoundError } from '../session-errors.ts'
import { wouldForget } from '../stopping/idle-sleep.ts'
import { reconnectNow, type ReconnectOptions } from './reconnect-session.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

export interface RestartOptions {
  reloadEnv?: boolean
  /** Leaves an agent alone that is at work. */
  unlessAtWork?: boolean
}

/** Ends the agent and starts it again. The session keeps its queue, and its conversation where there is one. */
export async function restartSession(
  room: ReconnectingRoom,
  id: string,
  { reloadEnv = false, unlessAtWork = false }: RestartOptions = {},
  overrides?: LaunchOverrides,
): Promise<void> {
  const { db, launching } = room
  assertNotOutside(room, id, 'Restart the externally managed agent from its own terminal.')
  await holdForRestart(room, id, async (stops) => {
    const row = db.getSessionMetadata(id)
    if (!row) throw new SessionNotFoundError(id)
    const { adapterId, strategy, accountId } = row
    await launching.prepareAgent(adapterId, { strategy, overrides: overrides ?? row.overrides, accountId })
    const startFresh = runsInTerminal(room, row) && !(await hasConversation(room, row))
    if (reloadEnv) await launching.loginShell.captureLoginShellPath({ again: true })
    if (unlessAtWork) assertAtRest(room, id)
    await stopAndReconnect(room, id, overrides, { startFresh, stops })
  })
}

/** Fails when the agent's end would cut off its work, or lose what a person has begun to type into its program. */
export function assertAtRest(room: ReconnectingRoom, id: string): void {
  const session = room.live.get(id)?.toCore()
  if (session && (isBusy(session.state) || session.backgroundTasks?.length)) throw new SessionBusyError()
  assertNoUnsentWords(room, id)
}

/** Starts a chat's agent anew, for changes that only a new agent takes. */
export async function restartChat(room: ReconnectingRoom, id: string, overrides?: LaunchOverrides): Promise<void> {
  await holdForRestart(room, id, (stops) => stopAndReconnect(room, id, overrides, { stops }))
}

/**
 * Replaces the agent of a chat when the person has gone on with the conversation in the program itself. The agent that
 * rested here would answer from what it knew before; another one reads the whole. Prompts that come at the same time
 * wait together, and so keep their order.
 */
export function replaceOutdatedAgent(room: ReconnectingRoom, id: string): Promise<void> {
  const { logger, memory } = room
  const running = memory.outdatedChecks.get(id)
  if (running) return running
  const check = restartIfOutdated(room, id)
    .catch((err: unknown) => logger.warn('an agent may not know what was said outside', { sessionId: id, err }))
    .finally(() => memory.outdatedChecks.delete(id))
  memory.outdatedChecks.set(id, check)
  return check
}

async function restartIfOutdated(room: ReconnectingRoom, id: string): Promise<void> {
  const { db, live, operations, stopping } = room
  const chat = live.acp.get(id)
  const row = db.getSessionMetadata(id)
  // A log that could not be stored lacks what the agent knows.
  const mayRestart = () => chat !== undefined && operations.owns(id, chat) && chat.canPersistHistory && isQuiet(chat)
  // Whoever has the gate gives the session another agent, or waits for this prompt.
  if (!row || !mayRestart() || operations.gate.busy(id) || !(await hasOutsideTurns(room, row))) return
  if (wouldForget(chat) || (await stopping.isKeptAwake(id, Date.now()))) return
  await holdForRestart(room, id, async (stops) => {
    if (mayRestart()) await stopAndReconnect(room, id, undefined, { stops })
  })
}

/** Whether nothing is lost when the agent is started anew. */
export const isQuiet = (session: AcpAgentSession) =>
  (isResting(session.state) || session.state === 'initialized' || session.restingOnFailedTurn) &&
  !session.hasParkedPrompts() &&
  !session.hasBackgroundWork()

/**
 * Runs what gives a session another agent. Until that is over prompts wait for the new one, and nothing else starts or
 * ends the session's agent.
 */
export async function holdForRestart<T>(
  { operations, records, stream }: ReconnectingRoom,
  id: string,
  job: (stops: StopWatch) => Promise<T>,
): Promise<T> {
  const stops = operations.watchStops(id)
  const restart = replaceAgent(operations, id, 'restart', () => job(stops))
  const release = operations.track(id, 'restart', restart)
  try {
    return await restart
  } finally {
    stops.release()
    if (release()) {
      stream.reportHeldEnd(id)
      records.broadcastSession(id)
    }
  }
}

export async function stopAndReconnect(
  room: ReconnectingRoom,
  id: string,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions & { stops: StopWatch },
): Promise<void> {
  if (!(await endAgent(room, id, options.stops))) throw new SessionClosedError()
  // With its end, the picks of the last agent were stored again.
  if (overrides) room.db.updateSessionMetadata(id, { overrides })
  await reconnectNow(room, id, overrides, options)
}

/**
 * Ends the agent to make room for another. False when somebody wants the session itself to end, so that nothing may
 * follow.
 */
export async function endAgent({ db, stopping }: ReconnectingRoom, id: string, stops: StopWatch): Promise<boolean> {
  await stopping.stop(id, { announce: false })
  if (!stops.stopped()) return true
  // The wish to end it may have joined this stop, which was not meant to last.
  if (db.getSessionMetadata(id)) {
    db.updateSessionMetadata(id, { lastState: 'terminated', stoppedAt: new Date().toISOString() })
  }
  return false
}
