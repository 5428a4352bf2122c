/*
 * Turns the agent configuration of an automation into an agent, an account and launch overrides.
 * The configuration is parsed and then resolved against the offered agents and the rest of
 * `ground`; a result other than 'agent' is handed on unchanged. An organization's policy doesn't
 * alter the choice: a block is only noted in the result, for the caller to act on.
 */
import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { isAgentBlocked, type ActiveOrgPolicy } from '#backend/agents/launch/caps/org-policy.ts'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { toSelectionOverrides } from '#common/agents/selection/launch-options.ts'
import {
  resolveAgentSelection,
  type ChosenAgent,
  type ResolvedSelection,
  type SelectionGround,
} from '#common/agents/selection/resolve-selection.ts'

export interface AgentGround extends Omit<SelectionGround, 'available'> {
  /** All agents that are offered, whether or not their programs are installed. */
  agents: readonly AgentAdapter[]
  orgPolicy: ActiveOrgPolicy | null
}

export interface AgentChoice extends Pick<ChosenAgent, 'accountId' | 'adapterId' | 'presetFallback'> {
  overrides: LaunchOverrides | undefined
  blockedByOrg?: ActiveOrgPolicy & { adapterName: string }
  preset?: SessionPreset
}

/** Chooses the agent and account that the automation names. `LaunchGate` decides whether they can work now. */
export function chooseAutomationAgent(
  agentConfig: unknown,
  ground: AgentGround,
): (AgentChoice & { is: 'agent' }) | Exclude<ResolvedSelection, ChosenAgent> {
  const { agents, orgPolicy } = ground
  const available = agents.map(({ id }) => id)
  const resolved = resolveAgentSelection(parseAgentSelection(agentConfig), { ...ground, available })
  if (resolved.is !== 'agent') return resolved
  const { adapterId, accountId, presetId, presetFallback, inherited } = resolved
  const overrides = toSelectionOverrides(resolved.options)
  // With `||`, an empty name also gives way to the id.
  const adapterName = agents.find(({ id }) => id === adapterId)?.name || adapterId
  // Spreading null or false adds nothing, so `blockedByOrg` and `preset` are absent, not
  // undefined, when they don't apply. An inherited preset is left out, though its options still
  // count in `overrides`.
  return {
    is: 'agent',
    adapterId,
    accountId,
    overrides,
    presetFallback,
    ...(orgPolicy && isAgentBlocked(adapterId, orgPolicy.policy) && { blockedByOrg: { ...orgPolicy, adapterName } }),
    ...(presetId && !inherited && { preset: { id: presetId, applied: overrides ?? {} } }),
  }
}
