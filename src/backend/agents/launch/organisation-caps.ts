import type { OrgAgentPolicy } from '#common/records/org-agent-policy.ts'
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'

export interface ActiveOrgPolicy {
  orgName: string
  policy: OrgAgentPolicy
}

/** What has to change for an agent to be as free as its organisation allows. */
export interface ModeLowering {
  /** A mode id, or an option id, a colon and a value. */
  from: string
  /** Null: nothing that the agent offers is allowed. */
  to: string | null
  level: PermissionLevel
  orgName: string
  names?: { from: string; to: string }
}

export interface OptionLowering {
  optionId: string
  toValue: string | null
  lowering: ModeLowering
}

/** Holds agents to the rules of the user's organisation. */
export interface OrganisationCaps {
  activePolicy(): ActiveOrgPolicy | null
  modeCap(): PermissionLevel | null
  /** Fails when the launch would break a rule. */
  assertAllowed(adapter: AgentAdapter, strategy: SessionStrategy, overrides?: LaunchOverrides): void
  planModeLowering(adapter: AgentAdapter, runningModeId: string | undefined): ModeLowering | undefined
  listOptionsAboveCap(adapter: AgentAdapter, options: readonly SessionConfigOption[]): OptionLowering[]
}

/** For users without an organisation. */
export const noOrganisation: OrganisationCaps = {
  activePolicy: () => null,
  modeCap: () => null,
  assertAllowed: () => {},
  planModeLowering: () => undefined,
  listOptionsAboveCap: () => [],
}
