import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function applyLiveOverrides(
  _context: ManagerContext,
  _session: AcpAgentSession,
  _overrides: LaunchOverrides,
): Promise<void> {
  return unfinished('applyLiveOverrides')
}

export async function setSessionMode(_context: ManagerContext, _id: string, _modeId: string): Promise<void> {
  return unfinished('setSessionMode')
}

export async function setSessionConfigOption(
  _context: ManagerContext,
  _id: string,
  _optionId: string,
  _value: string | boolean,
): Promise<void> {
  return unfinished('setSessionConfigOption')
}

export async function setArtifactsEnabled(
  _context: ManagerContext,
  _id: string,
  _isOn: boolean,
  _overrides: LaunchOverrides,
): Promise<void> {
  return unfinished('setArtifactsEnabled')
}
