/*
 * Binds the cap rules to the policy in force and to what is known of each agent's catalog. A
 * launch is checked first for a blocked agent, then for its modes and options. For sessions that
 * already run, the same object says what must be lowered.
 */
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { findOption } from '#common/agents/selection/config-options.ts'
import { listPermissionOptionsAboveCap, planModeLowering, type ModeLowering, type OptionLowering } from './lowering.ts'
import { AgentBlockedByOrgError } from './org-errors.ts'
import { assertOrgModePolicy, isAgentBlocked, type ActiveOrgPolicy } from './org-policy.ts'

/** Holds agents to the rules of the user's organisation. */
export interface OrganisationCaps {
  activePolicy(): ActiveOrgPolicy | null
  modeCap(): PermissionLevel | null
  /** Fails when the launch would break a rule. */
  assertAllowed(adapter: AgentAdapter, strategy: SessionStrategy, overrides?: LaunchOverrides): void
  planModeLowering(adapter: AgentAdapter, runningModeId: string | undefined): ModeLowering | undefined
  listOptionsAboveCap(adapter: AgentAdapter, options: readonly SessionConfigOption[]): OptionLowering[]
}

/** Stands for a default mode that nobody knows. No agent gives it a rank, so every cap refuses it. */
const unknownDefaultMode = { id: 'unknown-default', name: 'The default mode' }

export function createOrganisationCaps({
  activePolicy,
  catalogOf,
}: {
  /**
   * Called anew for each question, so a changed policy takes effect without building the caps
   * again.
   */
  activePolicy: () => ActiveOrgPolicy | null
  catalogOf: (adapterId: string) => ModelCatalog | undefined
}): OrganisationCaps {
  return {
    activePolicy,
    // Gives the level as the policy states it, so full is returned here and not turned into null.
    modeCap: () => activePolicy()?.policy.maxPermissionLevel ?? null,
    assertAllowed(adapter, strategy, overrides) {
      const active = activePolicy()
      if (!active) return
      if (isAgentBlocked(adapter.id, active.policy)) {
        throw new AgentBlockedByOrgError({ adapterId: adapter.id, adapterName: adapter.name, orgName: active.orgName })
      }
      // In a terminal, the fields of the adapter's terminalCatalog replace those of the general
      // catalog.
      const catalog = { ...catalogOf(adapter.id), ...(strategy === 'terminal' && adapter.terminalCatalog) }
      const defaultModeId = catalog.currentModeId ?? unknownDefaultMode.id
      // A chat is lowered before it takes its first prompt. Nothing can do that in a terminal.
      const isLowered = strategy === 'acp' && Boolean(planModeLowering(adapter, defaultModeId, active)?.to)
      // The default is left out when a chat will be lowered. With auto-mode as default and a cap
      // of edit, Rich may start a chat but not a terminal.
      assertOrgModePolicy(adapter, strategy, overrides, active, {
        ...(!isLowered && { defaultModeId }),
        nameOfMode: (modeId) =>
          [unknownDefaultMode, ...(catalog.availableModes ?? [])].find(({ id }) => id === modeId)?.name,
        // Options are listed by model, so all models are searched for the name.
        nameOfOption: (id) => findOption(Object.values(catalog.configOptionsByModel ?? {}).flat(), id)?.name,
      })
    },
    planModeLowering: (adapter, modeId) => planModeLowering(adapter, modeId, activePolicy()),
    listOptionsAboveCap: (adapter, options) =>
      listPermissionOptionsAboveCap({ adapter, active: activePolicy(), options }),
  }
}
