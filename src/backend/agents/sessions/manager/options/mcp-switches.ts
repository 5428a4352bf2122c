import { isDeepStrictEqual } from 'node:util'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { isOver } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { isQuiet } from '../reconnect/restart-session.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import type { OptionsRoom } from './options-room.ts'
import { markPresetEdited } from './preset-edits.ts'

/** Switches an MCP server for a session. Null takes the session's own switch away. */
export async function setSessionMcpServer(
  room: OptionsRoom,
  id: string,
  name: string,
  isOn: boolean | null,
): Promise<void> {
  const { db, launching, live, terminals } = room
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const launchState = launching.getAdapterMap().get(row.adapterId)?.mcp?.launchState
  if (!launchState) {
    throw new CodedError('mcp_switch_unsupported', 'This agent cannot switch MCP servers for one session.', {
      kind: 'conflict',
    })
  }
  const terminal = live.terminal.get(id)
  const { [name]: _before, ...others } = (terminal?.overrides ?? row.overrides)?.mcpServers ?? {}
  const mcpServers = isOn === null ? others : { ...others, [name]: isOn }
  if (terminal) {
    const changed = { ...terminal.overrides, mcpServers }
    await terminals.applyOverrides(terminal, compactLaunchOverrides(changed) ?? {})
  } else {
    db.updateSessionMetadata(id, { overrides: compactLaunchOverrides({ ...row.overrides, mcpServers }) ?? null })
  }
  markPresetEdited(room, id)
  const session = live.acp.get(id)
  if (session) handMcpSwitches(room, session, mcpServers)
}

export function handMcpSwitches(room: OptionsRoom, session: AcpAgentSession, switches: Record<string, boolean>): void {
  const launchState = session.initializedAdapter.mcp?.launchState
  if (!launchState) return
  session.setMcpSwitches(switches)
  room.records.broadcastSession(session.id)
  const reset = () => void reapplyMcpByReset(room, session)
  // Many agents take changed servers while they run; the others have to be started anew.
  if (!launchState.liveApply || !session.reapplyMcp(reset)) reset()
}

/** Has running chats take a change of their agent's servers, where the agent can do so without being started anew. */
export function reapplyChangedMcp(
  { launching, live }: OptionsRoom,
  { adapterId, accountId, cwd }: { adapterId: string; accountId: string | null; cwd: string | null },
): void {
  if (!launching.getAdapterMap().get(adapterId)?.mcp?.launchState?.liveApply) return
  for (const session of live.acp.values()) {
    const isConcerned = session.adapterId === adapterId && session.accountId === accountId
    // A chat that cannot resume yet takes the change with its next start.
    if (isConcerned && (cwd === null || session.worktreePath === cwd)) session.reapplyMcp(() => {})
  }
}

/** Operations that give the session another agent, which then gets the changed servers, too. */
const obstacles = ['spawn', 'reconnect', 'stop', 'restart', 'prompt-admission'] as const satisfies OperationKind[]

/** Starts a chat's agent anew for its changed MCP servers, once it rests. A change meanwhile gives one more round. */
export async function reapplyMcpByReset(
  { logger, operations, reconnecting, stream }: OptionsRoom,
  session: AcpAgentSession,
): Promise<void> {
  const { id } = session
  const running = operations.extra(id, 'mcp-reset')
  if (running?.session === session) {
    running.isRerunWanted = true
    return
  }
  const loop = { session, isRerunWanted: true }
  const release = operations.begin(id, 'mcp-reset', loop)
  try {
    while (loop.isRerunWanted) {
      loop.isRerunWanted = false
      await operations.whenSettled(id, obstacles)
      using quiet = stream.watchSession(session, () => isOver(session.state) || isQuiet(session))
      await quiet.met
      const isWanted = operations.owns(id, session) && !operations.fence.has(id) && needsReset(session)
      // The new agent has a session object of its own.
      if (isWanted) return await reconnecting.restartChat(id)
    }
  } catch (error) {
    logger.warn('mcp re-apply by reset failed', { sessionId: id, error })
  } finally {
    release()
  }
}

const needsReset = ({ mcpSwitches, launchOverrides }: AcpAgentSession) =>
  !isDeepStrictEqual(mcpSwitches, launchOverrides.mcpServers ?? {})
