import { textOf } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'

const maps = ['configOverrides', 'launchConfigOverrides', 'mcpServers'] as const

/** Without empty members; undefined when nothing is left. */
export function compactLaunchOverrides(overrides: LaunchOverrides | undefined): LaunchOverrides | undefined {
  const kept = Object.entries(overrides ?? {}).filter(([, value]) =>
    typeof value === 'object' ? Object.keys(value).length > 0 : Boolean(value),
  )
  return kept.length > 0 ? Object.fromEntries(kept) : undefined
}

/** The later set wins, option by option. */
export function mergeLaunchOverrides(
  base: LaunchOverrides | undefined,
  later: LaunchOverrides | undefined,
): LaunchOverrides | undefined {
  const merged: LaunchOverrides = { ...base, ...compactLaunchOverrides(later) }
  for (const map of maps) merged[map] = { ...base?.[map], ...later?.[map] } as never
  return compactLaunchOverrides(merged)
}

/** Some agents carry the mode in an option. Picks of it become the `modeId`, which wins when both are given. */
export function foldModeConfigOverride(adapter: AgentAdapter, overrides: LaunchOverrides): LaunchOverrides {
  const optionId = adapter.modeLevels?.modeConfigOptionId
  const picks = optionId ? [overrides.configOverrides?.[optionId], overrides.launchConfigOverrides?.[optionId]] : []
  if (!optionId || picks.every((pick) => pick === undefined)) return overrides

  const { configOverrides, launchConfigOverrides, ...others } = overrides
  const without = (options: LaunchOverrides['configOverrides'] = {}) => {
    const { [optionId]: _mode, ...rest } = options
    return rest
  }
  const modeId = others.modeId ?? picks.map(textOf).find(Boolean)
  const folded = {
    ...others,
    ...(modeId && { modeId }),
    configOverrides: without(configOverrides),
    launchConfigOverrides: without(launchConfigOverrides),
  }
  return compactLaunchOverrides(folded) ?? {}
}
