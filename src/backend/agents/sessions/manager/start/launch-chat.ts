import { randomUUID } from 'node:crypto'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type {
  ChatLaunchOptions,
  RestoredSession,
  SessionLaunchDescriptor,
} from '#backend/agents/sessions/chat/session-launch.ts'
import { isOver } from '#backend/agents/sessions/chat/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import { SessionClosedError } from '../session-errors.ts'
import { createChatCallbacks } from '../stream/chat-callbacks.ts'
import { stampAgentVersion } from './agent-version.ts'

export interface ChatLaunch extends ChatLaunchOptions {
  /** The session to launch; a new one when absent. */
  existingId?: string
  restored?: RestoredSession
  /** Is called with the session's new object, before its agent starts. */
  onSessionCreated?: (session: AcpAgentSession) => void
}

export type LaunchKind = 'orbiter-reattach' | 'fork' | 'resume' | 'new'

export function launchKindOf({ orbiterReattach, resumeMode, resumeHandle }: ChatLaunchOptions): LaunchKind {
  if (orbiterReattach) return 'orbiter-reattach'
  if (resumeMode === 'fork') return 'fork'
  return resumeHandle === undefined ? 'new' : 'resume'
}

/** Two launches of one session never run at once: the second one gets the first. */
export function launchChat(
  context: ManagerContext,
  descriptor: SessionLaunchDescriptor,
  launch: ChatLaunch = {},
): Promise<AcpAgentSession> {
  const { operations } = context
  const id = launch.existingId ?? randomUUID()
  const pending = operations.pending(id, 'spawn') as Promise<AcpAgentSession> | undefined
  if (pending) return pending
  const launched = start(context, id, descriptor, launch)
  const release = operations.track(id, 'spawn', launched)
  // The caller hears of a failure; this only ends the record.
  void launched.catch(() => {}).then(release)
  return launched
}

async function start(
  context: ManagerContext,
  id: string,
  descriptor: SessionLaunchDescriptor,
  { existingId: _, restored, onSessionCreated, ...options }: ChatLaunch,
): Promise<AcpAgentSession> {
  const { chat: services, live, logger } = context
  const { adapterConfig: adapter, adapterId } = descriptor
  const session = new AcpAgentSession({
    id,
    descriptor,
    services,
    restored,
    callbacks: createChatCallbacks(context),
  })
  live.acp.set(id, session)
  // One that was made again in the state in which its last object ended is news again.
  context.memory.lastStates.delete(id)
  const startedAt = performance.now()
  const trace = { sessionId: id, adapterId, mode: 'acp', kind: launchKindOf(options) }
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  try {
    onSessionCreated?.(session)
    await session.initialize(adapter, options)
    stampAgentVersion(context, id, session.originRunId, 'process')
    logger.info('session launched', { ...trace, ms: elapsedMs() })
    return session
  } catch (err) {
    // Somebody ended it, or took it over, while it started.
    if (isOver(session.state) || session.isLetGo) throw new SessionClosedError()
    logger.warn('session launch failed', { ...trace, ms: elapsedMs(), err })
    if (toLaunchErrorWire(err).code === 'binary_missing') await redetect(context, adapterId)
    throw err
  }
}

/** The list of agents still says that the program is there. */
async function redetect({ launching, logger }: ManagerContext, adapterId: string): Promise<void> {
  try {
    await launching.installs.redetectAdapter(adapterId)
  } catch (err) {
    logger.warn('adapter re-detection after a missing binary failed', { adapterId, err })
  }
}
