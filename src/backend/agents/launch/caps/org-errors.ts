/*
 * Builds the two errors for launches that an organisation forbids: one for a blocked agent, one
 * for a mode or option above the cap. Both carry their facts as data next to a message for users,
 * and keep orgName as a field of its own.
 */
import type { PermissionLevel } from '#common/records/permission-level.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { levelNames } from './levels.ts'

export class AgentBlockedByOrgError extends CodedError {
  override name = 'AgentBlockedByOrgError'
  readonly orgName: string

  constructor(data: { adapterId: string; adapterName: string; orgName: string }) {
    super('agent_blocked_by_org', `${data.adapterName} isn't allowed by ${data.orgName}.`, { kind: 'forbidden', data })
    this.orgName = data.orgName
  }
}

export type BlockedMode = {
  adapterId: string
  adapterName: string
  strategy: SessionStrategy
  /** The mode that is allowed; null when the agent has none. */
  modeId: string | null
  /**
   * Null when no name is known; the message then shows the mode's id.
   */
  modeName: string | null
  orgName: string
  maxLevel: PermissionLevel
}

export class AgentModeBlockedByOrgError extends CodedError {
  override name = 'AgentModeBlockedByOrgError'
  readonly orgName: string

  constructor(data: BlockedMode, optionLabel?: string) {
    // The label shapes the message alone and isn't part of data.
    super('agent_mode_blocked_by_org', blockedModeMessage(data, optionLabel), { kind: 'forbidden', data })
    this.orgName = data.orgName
  }
}

const strategyNames: Record<SessionStrategy, string> = { acp: 'Chat', terminal: 'Terminal' }

function blockedModeMessage(blocked: BlockedMode, optionLabel: string | undefined): string {
  const { adapterName, strategy, modeId, modeName, orgName, maxLevel } = blocked
  const level = levelNames[maxLevel]
  // Must come first: a blocked option arrives with a null modeId, and would otherwise read as an
  // agent without a fitting mode.
  if (optionLabel) return `${optionLabel} isn't allowed by ${orgName}. Turn it off to continue.`
  if (modeId !== null) return `${modeName ?? modeId} isn't allowed by ${orgName}. Pick ${level} or lower.`
  return `${orgName} allows up to ${level}. ${adapterName} has no mode at that level or lower in ${strategyNames[strategy]}.`
}
