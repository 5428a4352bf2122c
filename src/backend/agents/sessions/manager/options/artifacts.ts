import { artifactsOptionId } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerContext } from '../manager-context.ts'
import { restartChat } from '../reconnect/restart-session.ts'
import {
  SessionArtifactsLockedError,
  SessionDormantOrbiterError,
  SessionNotFoundError,
  SessionRestartingError,
} from '../session-errors.ts'
import { hasConversation } from '../start/resume-account.ts'

export const withArtifacts = (overrides: LaunchOverrides | undefined, isOn: boolean): LaunchOverrides => ({
  ...overrides,
  configOverrides: { ...overrides?.configOverrides, [artifactsOptionId]: isOn },
})

/** Whether an agent may publish artifacts is settled when it starts, so a running one is started anew. */
export async function setArtifactsEnabled(
  context: ManagerContext,
  id: string,
  isOn: boolean,
  overrides: LaunchOverrides,
): Promise<void> {
  const { db, live, memory, operations, orbiters } = context
  assertNotRestarting(context, id)
  const session = live.acp.get(id)
  if (session?.artifactsOn === isOn) return
  if (operations.has(id, 'prompt-admission') || memory.inboxDeliveries.has(id)) throw new SessionRestartingError()
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)

  if (!session) {
    if (live.has(id) || operations.has(id, 'reconnect') || memory.starts.has(id)) throw new SessionRestartingError()
    const record = orbiters?.getExisting(id)
    if (record && !isStopped(record)) throw new SessionDormantOrbiterError()
    db.updateSessionMetadata(id, { overrides: withArtifacts(row.overrides, isOn) })
    return
  }
  // What the conversation says of its artifacts would lead nowhere.
  if (!isOn && (await hasConversation(context, row))) throw new SessionArtifactsLockedError()
  assertNotRestarting(context, id)
  const changed = withArtifacts(overrides, isOn)
  db.updateSessionMetadata(id, { overrides: changed })
  await restartChat(context, id, changed)
}

function assertNotRestarting({ live, memory, operations }: ManagerContext, id: string): void {
  const session = live.acp.get(id)
  const isTaken = operations.gate.busy(id) || operations.has(id, 'restart') || operations.has(id, 'spawn')
  if (isTaken || (session && memory.mcpResets.has(session))) throw new SessionRestartingError()
}
