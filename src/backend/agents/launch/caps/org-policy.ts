/*
 * Judges agents, modes and options by an organisation's policy. The policy is first reduced to a
 * cap, or to null when nothing is limited, and modes and options are then compared with that cap
 * by rank. The same comparison serves three ends: refusing a launch, putting a running session's
 * picks back, and telling pages what can't be picked. Whether an agent is blocked at all is
 * decided apart from the cap.
 */
import { isDeepStrictEqual } from 'node:util'
import { customAgentAdapterId } from '#common/agents/custom-agents.ts'
import type { ModeCap } from '#common/agents/mode-cap.ts'
import type { OrgAgentPolicy } from '#common/records/org-agent-policy.ts'
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { OptionValue } from '#common/agents/selection/config-options.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { foldModeConfigOverride } from '../launch-overrides.ts'
import type { OptionValues } from '#common/agents/selection/launch-options.ts'
import { grantingOptions, highestLevel, isModeAllowed, levelsOf, rankOfOptionValue } from './levels.ts'
import { AgentModeBlockedByOrgError } from './org-errors.ts'

export interface ActiveOrgPolicy {
  orgName: string
  policy: OrgAgentPolicy
}

/** The highest level that the organisation allows; null when everything is allowed. */
export function capOf(active: ActiveOrgPolicy | null): { orgName: string; maxLevel: PermissionLevel } | null {
  const maxLevel = active?.policy.maxPermissionLevel
  // A maximum of full limits nothing, so it gives null like a missing one, and callers have one
  // case to skip.
  return active && maxLevel && maxLevel !== highestLevel ? { orgName: active.orgName, maxLevel } : null
}

/**
 * Whether the organisation blocks an agent. An enforced list names the agents that are allowed; no list can name the
 * user's own agents, so a switch decides for them.
 */
export function isAgentBlocked(adapterId: string, policy: OrgAgentPolicy): boolean {
  if (adapterId.startsWith(customAgentAdapterId(''))) return policy.blockCustomAgents
  // An agent that the list doesn't mention is blocked just like one that is switched off.
  return policy.enforceAgents && policy.agents[adapterId]?.enabled !== true
}

export function isOptionAllowed(
  adapter: AgentAdapter,
  strategy: SessionStrategy,
  [optionId, value]: readonly [string, OptionValue],
  cap: PermissionLevel,
): boolean {
  const levels = levelsOf(adapter, strategy)
  // The mode option's value is a mode id, so it is judged as a mode. Ranked as an option it would
  // grant no level and pass under every cap.
  if (optionId === adapter.modeLevels?.modeConfigOptionId) return isModeAllowed(levels, String(value), cap)
  // A terminal may have levels of its own that don't list an option. The option would rank 0
  // there, so the adapter's main levels must allow it as well.
  return [levels, adapter.modeLevels].every((scale) => rankOfOptionValue(scale, optionId, value) <= permissionRank(cap))
}

export interface ModePolicyOptions {
  /** The mode that applies when the overrides pick none. */
  defaultModeId?: string
  /** The mode's name as users read it. */
  nameOfMode?: (modeId: string) => string | undefined
  nameOfOption?: (optionId: string) => string | undefined
}

export function assertOrgModePolicy(
  adapter: AgentAdapter,
  strategy: SessionStrategy,
  overrides: LaunchOverrides | undefined,
  active: ActiveOrgPolicy | null,
  { defaultModeId, nameOfMode, nameOfOption }: ModePolicyOptions = {},
): void {
  const cap = capOf(active)
  if (!cap) return
  const blocked = (modeId: string | null, optionLabel?: string) => {
    const modeName = (modeId === null ? null : nameOfMode?.(modeId)) ?? null
    const agent = { adapterId: adapter.id, adapterName: adapter.name }
    return new AgentModeBlockedByOrgError({ ...agent, strategy, modeId, modeName, ...cap }, optionLabel)
  }
  const levels = levelsOf(adapter, strategy)
  // With no levels there is nothing to hold the agent to the cap, so it is refused whatever the
  // overrides say.
  if (!levels) throw blocked(null)

  const options = [overrides?.configOverrides, overrides?.launchConfigOverrides].flatMap((map) =>
    Object.entries(map ?? {}),
  )
  const modeOptions = options.filter(([id]) => id === adapter.modeLevels?.modeConfigOptionId)
  // A mode can be set in modeId and in both option maps. All of them are collected, since checking
  // one would let a freer mode through in another.
  const picked = [overrides?.modeId, ...modeOptions.map(([, value]) => String(value))].filter(Boolean)
  // The default counts only when nothing is picked. If that is undefined too, no mode is refused
  // here.
  const mode = (picked.length > 0 ? picked : [defaultModeId]).find(
    (id) => id && !isModeAllowed(levels, id, cap.maxLevel),
  )
  if (mode) throw blocked(mode)
  const [optionId] = options.find((option) => !isOptionAllowed(adapter, strategy, option, cap.maxLevel)) ?? []
  // A null mode with a label makes the error speak of the option. The adapter's own label wins
  // over the catalog's name, and the bare id is the last resort.
  if (optionId) throw blocked(null, adapter.configOptionLabels?.[optionId] ?? nameOfOption?.(optionId) ?? optionId)
}

/** The picks of a running session, with what is above the cap put back to what was stored. */
export function capLaunchPicks({
  adapter,
  strategy,
  picks,
  stored = {},
  active,
}: {
  adapter: AgentAdapter
  strategy: SessionStrategy
  picks: LaunchOverrides | undefined
  stored: LaunchOverrides | undefined
  active: ActiveOrgPolicy | null
}): LaunchOverrides | undefined {
  const cap = capOf(active)?.maxLevel
  if (!picks || !cap) return picks
  // An undefined mode has no rank and is never allowed under a cap, so a missing stored mode can't
  // be chosen as the fallback.
  const allowsMode = (modeId: string | undefined) => isModeAllowed(levelsOf(adapter, strategy), modeId, cap)
  const capValues = (picked: OptionValues = {}, before: OptionValues = {}): OptionValues =>
    Object.fromEntries(
      Object.entries(picked).flatMap(([id, value]) => {
        // The new value is tried first, then the stored one. With allow_all picked as on, stored
        // as off and a cap of edit, off is kept.
        const kept = [value, before[id]].find(
          (one) => one !== undefined && isOptionAllowed(adapter, strategy, [id, one], cap),
        )
        // When neither value fits, the option is left out altogether.
        return kept === undefined ? [] : [[id, kept]]
      }),
    )
  const capped = compactLaunchOverrides({
    ...picks,
    // What was stored may be from before the cap.
    modeId: picks.modeId && [picks.modeId, foldModeConfigOverride(adapter, stored).modeId].find(allowsMode),
    configOverrides: capValues(picks.configOverrides, stored.configOverrides),
    launchConfigOverrides: capValues(picks.launchConfigOverrides, stored.launchConfigOverrides),
  })
  // Both sides are compared in compact form, so a mere difference in empty entries doesn't count
  // as a change. Unchanged picks come back as the same object.
  return isDeepStrictEqual(capped, compactLaunchOverrides(picks)) ? picks : capped
}

/** The cap as pages need it, to mark what cannot be picked. */
export function describeModeCap(adapter: AgentAdapter, active: ActiveOrgPolicy | null): ModeCap | undefined {
  const cap = capOf(active)
  if (!cap) return undefined
  // Read once for each strategy, because a terminal can have other levels than a chat.
  const perStrategy = <T>(read: (strategy: SessionStrategy) => T) => ({ acp: read('acp'), terminal: read('terminal') })
  return {
    ...cap,
    allowedModes: perStrategy((strategy) => {
      const levels = levelsOf(adapter, strategy)
      return Object.keys(levels?.modes ?? {}).filter((modeId) => isModeAllowed(levels, modeId, cap.maxLevel))
    }),
    blockedOptions: perStrategy((strategy) =>
      grantingOptions(levelsOf(adapter, strategy))
        .filter(({ id, value }) => !isOptionAllowed(adapter, strategy, [id, value], cap.maxLevel))
        .map(({ id, value }) => ({ id, value })),
    ),
  }
}
