/*
 * Switches artifacts on or off through one entry in a session's config overrides. For a session at
 * rest only the stored overrides change; for a running chat they are stored and the chat is
 * restarted with them. A call that meets another operation on the same agent, such as a restart or
 * a prompt being admitted, is refused and not queued.
 */
import { artifactsOptionId } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { hasConversation } from '../records/stored-conversation.ts'
import {
  SessionArtifactsLockedError,
  SessionDormantOrbiterError,
  SessionNotFoundError,
  SessionRestartingError,
} from '../session-errors.ts'
import type { OptionsRoom } from './options-room.ts'

/**
 * Copies both levels, so the object passed in stays unchanged and other config overrides survive.
 * Undefined gives an object with just the artifacts entry.
 */
export const withArtifacts = (overrides: LaunchOverrides | undefined, isOn: boolean): LaunchOverrides => ({
  ...overrides,
  configOverrides: { ...overrides?.configOverrides, [artifactsOptionId]: isOn },
})

/**
 * Switches artifacts for a session. Whether an agent may publish them is settled when it starts, so a running one is
 * started anew.
 */
export async function setArtifactsEnabled(
  room: OptionsRoom,
  id: string,
  isOn: boolean,
  overrides: LaunchOverrides,
): Promise<void> {
  const { db, live, operations, orbiters, reconnecting } = room
  assertNotRestarting(room, id)
  const session = live.acp.get(id)
  // Without a running chat the left side is undefined, which equals neither boolean, so a session
  // at rest goes on to the checks below.
  if (session?.artifactsOn === isOn) return
  if (operations.has(id, 'prompt-admission') || operations.has(id, 'inbox-delivery')) throw new SessionRestartingError()
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)

  if (!session) {
    if (live.has(id) || operations.has(id, 'reconnect') || operations.has(id, 'start'))
      throw new SessionRestartingError()
    const record = orbiters?.getExisting(id)
    if (record && !isStopped(record)) throw new SessionDormantOrbiterError()
    // Builds on the stored overrides; the overrides parameter counts only for a running chat.
    db.updateSessionMetadata(id, { overrides: withArtifacts(row.overrides, isOn) })
    return
  }
  // What the conversation says of its artifacts would lead nowhere.
  if (!isOn && (await hasConversation(room, row))) throw new SessionArtifactsLockedError()
  // Checked again because another operation may have begun while the conversation was being looked
  // up.
  assertNotRestarting(room, id)
  const changed = withArtifacts(overrides, isOn)
  db.updateSessionMetadata(id, { overrides: changed })
  await reconnecting.restartChat(id, changed)
}

function assertNotRestarting({ live, operations }: OptionsRoom, id: string): void {
  const session = live.acp.get(id)
  const isTaken = operations.gate.busy(id) || operations.has(id, 'restart') || operations.has(id, 'spawn')
  // A pending MCP reset blocks only if it belongs to the current session object, not to one that
  // has since been replaced.
  if (isTaken || (session && operations.extra(id, 'mcp-reset')?.session === session)) throw new SessionRestartingError()
}
