import { randomUUID } from 'node:crypto'
import { isOver } from '#common/session/state.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type {
  ChatLaunchOptions,
  RestoredSession,
  SessionLaunchDescriptor,
} from '#backend/agents/sessions/chat/session-launch.ts'
import { SessionClosedError, ShuttingDownError } from '../session-errors.ts'
import { stampAgentVersion } from './agent-version.ts'
import type { StartingRoom } from './starting-room.ts'

export interface ChatLaunch extends ChatLaunchOptions {
  /** The id of the session to launch; absent for a new one. */
  existingId?: string
  restored?: RestoredSession
  /** Called with the session's new object, before its agent starts. */
  onSessionCreated?: (session: AcpAgentSession) => void
}

export type LaunchKind = 'orbiter-reattach' | 'fork' | 'resume' | 'new'

export function launchKindOf({ orbiterReattach, resumeMode, resumeHandle }: ChatLaunchOptions): LaunchKind {
  if (orbiterReattach) return 'orbiter-reattach'
  if (resumeMode === 'fork') return 'fork'
  return resumeHandle === undefined ? 'new' : 'resume'
}

/** Launches a chat. Two launches of one session never run at once: the second one gets the result of the first. */
export function launchChat(
  room: StartingRoom,
  descriptor: SessionLaunchDescriptor,
  launch: ChatLaunch = {},
): Promise<AcpAgentSession> {
  const { operations } = room
  const id = launch.existingId ?? randomUUID()
  const pending = operations.pending(id, 'spawn') as Promise<AcpAgentSession> | undefined
  if (pending) return pending
  if (operations.isShuttingDown) return Promise.reject(new ShuttingDownError())
  const launched = start(room, id, descriptor, launch)
  const release = operations.track(id, 'spawn', launched)
  // The caller hears of a failure; this only ends the record.
  void launched.catch(() => {}).then(release)
  return launched
}

async function start(
  room: StartingRoom,
  id: string,
  descriptor: SessionLaunchDescriptor,
  { existingId: _, restored, onSessionCreated, ...options }: ChatLaunch,
): Promise<AcpAgentSession> {
  const { chat: services, chatCallbacks, live, logger, stream } = room
  const { adapterConfig: adapter, adapterId } = descriptor
  const session = new AcpAgentSession({
    id,
    descriptor,
    services,
    restored,
    callbacks: chatCallbacks(),
  })
  live.acp.set(id, session)
  // One that was made again in the state in which its last object ended is news again.
  stream.forgetLastState(id)
  const startedAt = performance.now()
  const trace = { sessionId: id, adapterId, mode: 'acp', kind: launchKindOf(options) }
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  try {
    onSessionCreated?.(session)
    await session.initialize(adapter, options)
    stampAgentVersion(room, id, session.originRunId, 'process')
    logger.info('session launched', { ...trace, ms: elapsedMs() })
    return session
  } catch (err) {
    // Somebody ended it, or took it over, while it started.
    if (isOver(session.state) || session.isLetGo) throw new SessionClosedError()
    logger.warn('session launch failed', { ...trace, ms: elapsedMs(), err })
    if (toLaunchErrorWire(err).code === 'binary_missing') await redetect(room, adapterId)
    throw err
  }
}

/** Looks for a program that was found missing, because the list of agents still says that it is there. */
export async function redetect({ launching, logger }: StartingRoom, adapterId: string): Promise<void> {
  try {
    await launching.installs.redetectAdapter(adapterId)
  } catch (err) {
    logger.warn('adapter re-detection after a missing binary failed', { adapterId, err })
  }
}
