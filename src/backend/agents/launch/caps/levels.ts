import { permissionLevels, permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { StrategyModeLevels } from '#backend/agents/adapters/members/management.ts'
import type { OptionValue } from '#common/agents/selection/config-options.ts'

/** How free an agent is in a mode, or with an option. */

export interface GrantingOption {
  id: string
  value: string
}

export const highestLevel: PermissionLevel = 'full'

export const levelNames: Record<PermissionLevel, string> = {
  plan: 'Plan only',
  ask: 'Ask first',
  edit: 'Edit files',
  auto: 'Automatic',
  full: 'Full access',
}

/**
 * The levels of the agent's modes. Undefined when Orvane can set no mode there, as in a terminal whose program takes
 * none on its command line.
 */
export function levelsOf(
  { modeLevels, terminalModeArgs }: AgentAdapter,
  strategy: SessionStrategy,
): StrategyModeLevels | undefined {
  // An agent may have modes in its terminal alone.
  if (strategy === 'acp')
    return Object.keys({ ...modeLevels?.modes, ...modeLevels?.launchAs }).length > 0 ? modeLevels : undefined
  return modeLevels?.terminal ?? (terminalModeArgs && modeLevels)
}

export const rankedMode = (levels: StrategyModeLevels | undefined, modeId: string | null | undefined) =>
  levels && modeId && Object.hasOwn(levels.modes, modeId) ? levels.modes[modeId] : undefined

/** Whether a mode is free only in a chat, while the agent's own program may go on asking in its terminal. */
export const isFreeOnlyInChat = ({ modeLevels }: AgentAdapter, modeId: string | undefined): boolean =>
  modeLevels?.permissionOptions !== undefined && rankedMode(modeLevels, modeId)?.level === highestLevel

/** The level of a mode; one between two levels counts as the higher. */
export function levelOfMode(levels: StrategyModeLevels | undefined, modeId: string | null): PermissionLevel | null {
  const mode = rankedMode(levels, modeId)
  return mode ? (mode.level ?? permissionLevels[Math.ceil(mode.rank)] ?? highestLevel) : null
}

/** Whether a cap allows a mode. Nobody knows how free an unranked mode is, so only the highest cap allows it. */
export function isModeAllowed(
  levels: StrategyModeLevels | undefined,
  modeId: string | null | undefined,
  cap: PermissionLevel,
): boolean {
  return cap === highestLevel || (rankedMode(levels, modeId)?.rank ?? Infinity) <= permissionRank(cap)
}

/** The options that grant a level, the lowest level first. */
export const grantingOptions = (levels: StrategyModeLevels | undefined) =>
  permissionLevels.flatMap((level) => {
    const option = levels?.launchAs[level]?.configOption
    return option ? [{ ...option, level }] : []
  })

/** The rank of an option's value. A value that grants no level takes freedom away, and ranks lowest. */
export function rankOfOptionValue(levels: StrategyModeLevels | undefined, id: string, value: OptionValue): number {
  // A switch and a choice of "on" and "off" say the same.
  const spellings = value === true || value === 'true' ? ['true', 'on'] : [String(value)]
  const granting = grantingOptions(levels).find((option) => option.id === id && spellings.includes(option.value))
  return granting ? permissionRank(granting.level) : 0
}

export interface LaunchCandidate {
  /** The level under which the agent lists this way to start. */
  named: PermissionLevel
  level: PermissionLevel
  rank: number
  /** The mode to start in; null when the option alone reaches the level. */
  modeId: string | null
  configOption?: GrantingOption
}

/** How an agent may be started by another one, the freest way first. */
export function launchCandidates(levels: StrategyModeLevels | undefined): LaunchCandidate[] {
  const candidates = permissionLevels.flatMap((named): LaunchCandidate[] => {
    const entry = levels?.launchAs[named]
    if (!entry) return []
    const { modeId = null, configOption } = entry
    const base = { named, level: named, modeId, ...(configOption && { configOption }) }
    if (modeId === null) return [{ ...base, rank: permissionRank(named) }]
    const mode = rankedMode(levels, modeId)
    if (!mode || mode.rank > permissionRank('auto')) return []
    if (!configOption) return [{ ...base, rank: mode.rank, level: mode.level ?? named }]
    // The option grants its level whatever the mode: ranked by the mode alone, it would slip under every ceiling.
    return [{ ...base, rank: Math.max(mode.rank, rankOfOptionValue(levels, configOption.id, configOption.value)) }]
  })
  const optionsOf = ({ configOption }: LaunchCandidate) => (configOption ? 1 : 0)
  return candidates.toSorted((a, b) => b.rank - a.rank || optionsOf(a) - optionsOf(b))
}
