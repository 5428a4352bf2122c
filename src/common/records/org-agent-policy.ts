import { isRecord } from '#common/json/read.ts'
import { parsePermissionLevel, type PermissionLevel } from './permission-level.ts'

/** An organisation's rules for the agents that its members run. */
export interface OrgAgentPolicy {
  enforceAgents: boolean
  /** Which agents the organisation allows, by adapter id. */
  agents: Record<string, { enabled: boolean }>
  blockCustomAgents: boolean
  /** Null: no cap. */
  maxPermissionLevel: PermissionLevel | null
}

export function parseOrgAgentPolicy(value: unknown): OrgAgentPolicy | null {
  if (!isRecord(value)) return null
  return {
    enforceAgents: value.enforceAgents === true,
    agents: Object.fromEntries(
      Object.entries(isRecord(value.agents) ? value.agents : {}).flatMap(([adapterId, rule]) =>
        isRecord(rule) && typeof rule.enabled === 'boolean' ? [[adapterId, { enabled: rule.enabled }]] : [],
      ),
    ),
    blockCustomAgents: value.blockCustomAgents === true,
    maxPermissionLevel: parsePermissionLevel(value.maxPermissionLevel),
  }
}
