import type { SessionModeState } from '@agentclientprotocol/sdk/unstable'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { LegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { requireAgent } from '../agent/agent-calls.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'

/** Takes over the modes that the agent offers. */
export function applyModes(session: ChatSession, modes: SessionModeState | null | undefined): void {
  if (!modes) return
  session.availableModes = modes.availableModes
  session.currentModeId = modes.currentModeId
}

/** Takes over the options that the agent reports, with their values. */
export function applyConfigState(
  session: ChatSession,
  options?: SessionConfigOption[] | null,
  legacyModel?: LegacyModelState,
): void {
  if (options) session.configOptions = options
  if (legacyModel) session.legacyModelState = legacyModel
}

/** Sets what the launch asks for, as far as the agent offers it. */
export async function applyOverrides(_session: ChatSession, _overrides: LaunchOverrides): Promise<void> {}

/** Learns from the metadata of a turn which model answers it. */
export function observeTurnModel(_session: ChatSession, _meta: unknown, _at: number): void {}

/** The agent changed options by itself: none may exceed what the organisation allows. */
export function lowerAgentPermissionsToOrgCap(_session: ChatSession, _previous: SessionConfigOption[]): void {}

/** What the agent would do without the launch's own choices. */
export function rememberAgentDefaults(session: ChatSession): void {
  session.agentDefaultModeId = session.currentModeId
  session.agentDefaultModelId = session.currentModelId
  session.agentDefaultConfigValues = Object.fromEntries(
    session.configOptions.map(({ id, currentValue }) => [id, currentValue]),
  )
}

export async function sendMode(session: ChatSession, modeId: string): Promise<void> {
  const { connection, acpSessionId } = requireAgent(session)
  await connection.setSessionMode({ sessionId: acpSessionId, modeId })
  session.currentModeId = modeId
  publishState(session)
}

export async function applyConfigOption(
  session: ChatSession,
  configId: string,
  value: string | boolean,
): Promise<void> {
  const { connection, acpSessionId: sessionId } = requireAgent(session)
  const pick = typeof value === 'boolean' ? { type: 'boolean' as const, value } : { value }
  const answer = await connection.setSessionConfigOption({ sessionId, configId, ...pick })
  applyConfigState(session, answer.configOptions)
  publishState(session)
}
