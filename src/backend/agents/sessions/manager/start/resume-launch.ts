/*
 * Brings a stored session back to a running agent, as a chat or in a terminal. launchResumed
 * settles the account, picks the way and remembers or forgets the failure. A chat first looks for
 * an agent that still runs and gives it the prompt; without one, it ends the old object, reads the
 * stored state and launches. Since a stop can come during the awaited steps, the right to go on is
 * checked again between them.
 */
import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import { assertMayStart } from '../ownership.ts'
import { reconnectStartsFresh } from '../reconnect/fresh-start.ts'
import type { ReconnectOptions, ReconnectResult } from '../reconnect/reconnect-session.ts'
import { runsInTerminal } from '../reconnect/resumable.ts'
import { SessionClosedError, SessionNotFoundError, ShuttingDownError } from '../session-errors.ts'
import { hasRunningOrbiter } from '../stopping/left-over.ts'
import { endUnconfirmedStop } from '../stopping/unconfirmed-stops.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { handleFreshConversation } from '../stream/fresh-conversation.ts'
import { handFirstPrompt, type FirstPromptFate } from './first-prompt.ts'
import { launchChat } from './launch-chat.ts'
import { buildLaunchDescriptor } from './launch-descriptor.ts'
import { forgetLaunchFailure, normalizeLaunchFailure, rememberLaunchFailure } from './launch-failure.ts'
import { reattachChatToOrbiter } from './reattach-chat.ts'
import { readRestoredSession, resumeHandleOf } from './restored-session.ts'
import { chooseResumeAccount } from './resume-account.ts'

/** Starts the agent of a stored session again, behind every reconnect. */
export async function launchResumed(
  context: ManagerContext,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { db, memory, operations } = context
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  // Settled before the launch, because rememberLaunchFailure needs to know how it was beforehand.
  const wasUnseen = row.unseen || memory.unseen.has(id)
  if (wasUnseen) memory.unseen.add(id)
  try {
    assertMayStart(context, id)
    await endUnconfirmedStop(context, row)
    assertMayStart(context, id)
    const accountId = await chooseResumeAccount(context, row)
    assertMayStart(context, id)
    // An unknown agent fails here, before resumeChat has ended the old object.
    requireAdapter(context.launching.getAdapterMap(), row.adapterId)
    // The row was read before the account was chosen, so the choice is laid over it. Given
    // overrides replace the stored ones as a whole, not field by field.
    const launch = { ...row, accountId, overrides: overrides ?? row.overrides }
    const result = await (runsInTerminal(context, row) ? resumeTerminal : resumeChat)(context, launch, options)
    forgetLaunchFailure(context, id)
    return result
  } catch (err) {
    const failure = normalizeLaunchFailure(err, row)
    // A start that was closed, shut down or deleted leaves no failure on record, though the caller
    // still gets the throw.
    const isOurs = err instanceof SessionClosedError || err instanceof ShuttingDownError || operations.isDeleted(id)
    if (!isOurs) {
      rememberLaunchFailure(context, id, failure, { wasUnseen })
      broadcastSession(context, id)
    }
    throw failure
  }
}

async function resumeChat(
  context: ManagerContext,
  row: SessionMetadata,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { id, forkPending, overrides, resumeSource } = row
  const { firstPrompt } = options
  // With startFresh nobody looks for a running agent, so the present object is ended below instead
  // of getting the prompt.
  const running = options.startFresh ? undefined : await findRunning(context, id)
  if (running) {
    const fate = firstPrompt && (await handFirstPrompt(context, running, firstPrompt))
    return { sessionId: id, ...(fate && { firstPromptDelivered: fate === 'delivered' }) }
  }
  // The old object has to end before the log is read, because readRestoredSession wants no writer
  // from then on.
  await letGoOfChat(context, id)
  const startFresh = options.startFresh || (await reconnectStartsFresh(context, row))
  const restored = await readRestoredSession(context, id)
  // Heeded before the conversation is made fresh and the agent launched, so a stopped reconnect
  // does neither.
  if (options.stops?.stopped()) throw new SessionClosedError()
  if (startFresh) handleFreshConversation(context, id, false)
  let promptFate: Promise<FirstPromptFate> | undefined
  await launchChat(context, buildLaunchDescriptor(context, row), {
    existingId: id,
    restored,
    overrides,
    ...(!startFresh && { resumeHandle: resumeHandleOf(row), resumeSource }),
    ...(forkPending && !startFresh && { resumeMode: 'fork' }),
    // The prompt is queued before the agent starts, but its fate is awaited only after the launch.
    // Both 'retained' and 'dropped' are reported as false.
    onSessionCreated(session) {
      if (firstPrompt) promptFate = handFirstPrompt(context, session, firstPrompt)
    },
  })
  return { sessionId: id, ...(promptFate && { firstPromptDelivered: (await promptFate) === 'delivered' }) }
}

/** The session with the agent that it has, here or in an Orbiter: no second one may be started for its conversation. */
async function findRunning(context: ManagerContext, id: string): Promise<AcpAgentSession | undefined> {
  const { live, orbiters } = context
  const current = live.acp.get(id)
  // An errored session counts as not running even with a live process, and its Orbiter isn't
  // asked; resumeChat then ends it and launches anew.
  if (current?.ready && current.hasAgentProcess()) return current.state === 'errored' ? undefined : current
  const agent = orbiters?.getExisting(id)?.agent
  if (!orbiters || !agent || !(await hasRunningOrbiter(context, id))) return undefined
  // Only 'dead' clears the way for a new agent at this point; any other answer leads to a
  // reattach.
  if ((await orbiters.identityLiveness(agent)) === 'dead') return undefined
  await reattachChatToOrbiter(context, id)
  return live.acp.get(id)
}

/** Ends what is left of the session's last object. Its queue stays stored for the next one. */
async function letGoOfChat({ live, memory }: ManagerContext, id: string): Promise<void> {
  const before = live.acp.get(id)
  if (!before) return
  memory.replaced.add(before)
  await before.terminate({ immediate: true, silent: true, retainQueue: true })
  // Another object may have taken the place while this one ended, and must stay.
  if (live.acp.get(id) === before) live.acp.delete(id)
}

async function resumeTerminal(
  context: ManagerContext,
  row: SessionMetadata,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { live, terminals } = context
  const { id, forkPending, overrides } = row
  const { firstPrompt } = options
  const startFresh = options.startFresh || (await reconnectStartsFresh(context, row))
  // A fresh start has no handle, so its kind is 'new' even with forkPending set.
  const resumeHandle = startFresh ? undefined : resumeHandleOf(row)
  if (options.stops?.stopped()) throw new SessionClosedError()
  const session = await terminals.launch({
    sessionId: id,
    request: { ...row, preset: undefined },
    kind: forkPending && !startFresh ? 'fork' : resumeHandle ? 'resume' : 'new',
    resumeHandle,
    overrides,
    firstPrompt,
  })
  live.terminal.set(id, session)
  // A first turn that is 'held' counts as delivered here, while resumeChat reports false for a
  // held prompt.
  const isTaken = firstPrompt && ['delivered', 'held'].includes(terminals.firstTurnHold(id))
  return { sessionId: id, ...(firstPrompt && { firstPromptDelivered: isTaken }) }
}
