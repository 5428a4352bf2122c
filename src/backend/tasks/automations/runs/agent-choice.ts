import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { isAgentBlocked, type ActiveOrgPolicy } from '#backend/agents/launch/caps/org-policy.ts'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { chooseLaunchAccount, type AccountChoice } from '#backend/agents/launch/selection/launch-account.ts'
import { toSelectionOverrides } from '#common/agents/selection/launch-options.ts'
import {
  resolveAgentSelection,
  type ResolvedSelection,
  type SelectionGround,
} from '#common/agents/selection/resolve-selection.ts'

export interface AgentGround extends Omit<SelectionGround, 'available'> {
  /** The agents that are installed and offered. */
  agents: readonly AgentAdapter[]
  accounts: AccountChoice['accounts']
  orgPolicy: ActiveOrgPolicy | null
}

export interface AgentChoice extends Pick<ResolvedSelection, 'accountId' | 'presetFallback'> {
  adapterId: string
  overrides: LaunchOverrides | undefined
  blockedByOrg?: ActiveOrgPolicy & { adapterName: string }
  preset?: SessionPreset
}

export function chooseAutomationAgent(agentConfig: unknown, ground: AgentGround): AgentChoice | undefined {
  const { agents, accounts, isBeingRemoved: isUnavailable, orgPolicy } = ground
  const available = agents.map(({ id }) => id)
  const resolved = resolveAgentSelection(parseAgentSelection(agentConfig), { ...ground, available })
  const { adapterId, presetId, presetFallback, inherited } = resolved
  if (!adapterId) return undefined
  // An automation outlives the account that it names.
  const accountId =
    resolved.accountId &&
    chooseLaunchAccount(resolved, adapterId, { accounts, preference: [], isUnavailable }).accountId
  const overrides = toSelectionOverrides(resolved.options)
  const adapterName = agents.find(({ id }) => id === adapterId)?.name || adapterId
  return {
    adapterId,
    accountId,
    overrides,
    presetFallback,
    ...(orgPolicy && isAgentBlocked(adapterId, orgPolicy.policy) && { blockedByOrg: { ...orgPolicy, adapterName } }),
    ...(presetId && !inherited && { preset: { id: presetId, applied: overrides ?? {} } }),
  }
}
