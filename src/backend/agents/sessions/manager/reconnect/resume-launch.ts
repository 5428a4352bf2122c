/*
 * Brings a stored session's agent back, as a chat or in a terminal. launchResumed checks that a
 * start is allowed, restores the transcript, settles the account and then takes one of the two
 * ways; a failure on the way is normalized, recorded if it is the session's own, and thrown on. A
 * chat first looks for an agent that still runs and joins it, and only otherwise clears away the
 * old object and launches. Both ways look for a stop request right before they launch, and report
 * what became of the first prompt.
 */
import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterReplayError } from '#backend/terminals/orbiter-link/errors.ts'
import type { ReconnectResult } from '#common/session/session-requests.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { openPlacesForAgent } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { FirstPromptFate } from '../prompts/first-prompt.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { restoreTranscript, resumeHandleOf } from '../records/stored-conversation.ts'
import { takeOverTerminalTurns } from '../records/terminal-turns.ts'
import { assertMayStart } from '../registry/ownership.ts'
import { SessionClosedError, SessionNotFoundError, ShuttingDownError } from '../session-errors.ts'
import { buildStoredDescriptor } from '../start/launch-descriptor.ts'
import { normalizeLaunchFailure } from '../start/normalize-failure.ts'
import { reconnectStartsFresh } from './fresh-start.ts'
import type { ReconnectOptions } from './reconnect-session.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'
import { chooseResumeAccount } from './resume-account.ts'

/** Starts the agent of a stored session again. Every reconnect comes down to this. */
export async function launchResumed(
  room: ReconnectingRoom,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { db, launching, operations, records, stopping, unseen } = room
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  await openPlacesForAgent(room, row)
  // Read before the start and passed along with a failure, so the mark does not depend on what the
  // start does to it meanwhile.
  const wasUnseen = row.unseen || unseen.has(id)
  if (wasUnseen) unseen.add(id)
  try {
    assertMayStart(room, id)
    await stopping.endUnconfirmedStop(row)
    // Asked again after each longer wait, since the session may have been closed or taken in the
    // meantime.
    assertMayStart(room, id)
    await restoreTranscript(room, row)
    const accountId = await chooseResumeAccount(room, row)
    assertMayStart(room, id)
    requireAdapter(launching.getAdapterMap(), row.adapterId)
    const resume = runsInTerminal(room, row) ? resumeTerminal : resumeChat
    // The row was read before the account was chosen, so the chosen one has to replace its
    // accountId here.
    const result = await resume(room, { ...row, accountId }, overrides, options)
    records.forgetLaunchFailure(id)
    return result
  } catch (err) {
    const failure = normalizeLaunchFailure(err, row)
    // A close, a shutdown or a deletion is no fault of the launch. The caller still gets the
    // error, but the session's record keeps no failure for it.
    const isOurs = err instanceof SessionClosedError || err instanceof ShuttingDownError || operations.isDeleted(id)
    if (!isOurs) {
      records.rememberLaunchFailure(id, failure, { wasUnseen })
      records.broadcastSession(id)
    }
    throw failure
  }
}

async function resumeChat(
  room: ReconnectingRoom,
  row: SessionMetadata,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { db, prompts, starting, stream, terminals } = room
  const { id, forkPending, resumeSource } = row
  const { firstPrompt } = options
  // A fresh start skips the search, as joining a running agent would carry on the old
  // conversation.
  const running = options.startFresh ? undefined : await findRunning(room, id)
  if (running) {
    const fate = firstPrompt && (await prompts.handFirstPrompt(running, firstPrompt))
    return { sessionId: id, ...(fate && { firstPromptDelivered: fate === 'delivered' }) }
  }
  await letGoOfChat(room, id)
  const startFresh = options.startFresh || (await reconnectStartsFresh(room, row))
  if (!startFresh) await takeOverTerminalTurns(room, row, { outside: true })
  const restored = await starting.readRestoredSession(id)
  // The last look before the launch: a stop that came during the waits above must win, or the
  // session would get an agent after its end was asked for.
  if (options.stops?.stopped()) throw new SessionClosedError()
  if (startFresh) stream.handleFreshConversation(id, false)
  let promptFate: Promise<FirstPromptFate> | undefined
  // A fresh start passes neither handle nor fork mode. With forkPending set and no fresh start,
  // both go along, so the agent branches off the stored conversation.
  await starting.launchChat(buildStoredDescriptor(room, row), {
    existingId: id,
    restored,
    // Somebody may have picked something since the row was read.
    overrides: overrides ?? db.getSessionMetadata(id)?.overrides,
    ...(!startFresh && { resumeHandle: resumeHandleOf(row), resumeSource }),
    ...(forkPending && !startFresh && { resumeMode: 'fork' }),
    // Runs while launchChat is still under way. The staged prompt is handed over ahead of the
    // first prompt, whose fate is only awaited after the launch.
    onSessionCreated(session) {
      // Until its agent runs, pages would show the session as stopped, and without a place to write.
      stream.publishSession(id)
      terminals.handOverStagedPrompt(id, (staged) => void prompts.handToChat(session, staged))
      if (firstPrompt) promptFate = prompts.handFirstPrompt(session, firstPrompt)
    },
  })
  return { sessionId: id, ...(promptFate && { firstPromptDelivered: (await promptFate) === 'delivered' }) }
}

/**
 * Finds the agent that the session still has, here or in an Orbiter: no second one may be started for its conversation.
 */
async function findRunning(
  { live, orbiters, starting, stopping }: ReconnectingRoom,
  id: string,
): Promise<AcpAgentSession | undefined> {
  const current = live.acp.get(id)
  // An errored agent counts as none, so resumeChat lets go of it and launches another.
  if (current?.ready && current.hasAgentProcess()) return current.state === 'errored' ? undefined : current
  if (!orbiters?.getExisting(id) || !(await stopping.hasRunningOrbiter(id))) return undefined
  // The last back end may have ended before it knew which agent it had started.
  const agent = orbiters.getExisting(id)?.agent
  // Only a certain 'dead' rules the agent out. With any other answer it may still run, and
  // reattaching is tried.
  if (agent && (await orbiters.identityLiveness(agent)) === 'dead') return undefined
  try {
    await starting.reattachChatToOrbiter(id)
  } catch (err) {
    // Other errors are thrown on, because the old agent may still be running and a launch would
    // put a second one beside it.
    if (!(live.acp.get(id)?.orbiterRecoveryInvalidated instanceof OrbiterReplayError)) throw err
    // Nobody can ever follow that agent again. Its program has kept the conversation, and a new one goes on with it.
    await orbiters.stopExisting(id)
    return undefined
  }
  return live.acp.get(id)
}

/** Ends what is left of the session's last object. Its queue stays stored for the next one. */
async function letGoOfChat({ live, stopping }: ReconnectingRoom, id: string): Promise<void> {
  const before = live.acp.get(id)
  if (!before) return
  stopping.keepPicks(before)
  live.markReplaced(before)
  await before.terminate({ immediate: true, silent: true, retainQueue: true })
  // Ending the old object takes time, and another may have been entered under this id by then;
  // that one must stay.
  if (live.acp.get(id) === before) live.acp.delete(id)
}

async function resumeTerminal(
  room: ReconnectingRoom,
  row: SessionMetadata,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { prompts, starting, terminals } = room
  const { id, forkPending } = row
  const { firstPrompt } = options
  const startFresh = options.startFresh || (await reconnectStartsFresh(room, row))
  const resumeHandle = startFresh ? undefined : resumeHandleOf(row)
  if (options.stops?.stopped()) throw new SessionClosedError()
  const start = prompts.withWaitingPrompts(id, firstPrompt)
  // With forkPending and no fresh start the kind is 'fork'; otherwise a handle makes it 'resume'.
  // A fresh start has no handle and so comes out as 'new'.
  await starting.launchTerminal({
    sessionId: id,
    request: { ...row, preset: undefined },
    kind: forkPending && !startFresh ? 'fork' : resumeHandle ? 'resume' : 'new',
    resumeHandle,
    overrides: overrides ?? row.overrides,
    firstPrompt: start.firstPrompt,
  })
  // Reached only once the launch has succeeded. If it throws, this step is skipped.
  start.leaveQueue()
  // Unlike in a chat, a prompt that is 'held' counts as delivered here too.
  const isTaken = firstPrompt && ['delivered', 'held'].includes(terminals.firstTurnHold(id))
  return { sessionId: id, ...(firstPrompt && { firstPromptDelivered: isTaken }) }
}
