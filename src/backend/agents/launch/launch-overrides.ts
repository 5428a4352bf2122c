/*
 * Settles the mode of a launch in one place for agents that carry it as a config option: the
 * option is taken out of both option maps and its text goes into `modeId`. Overrides come back as
 * the same object when the agent has no such option or neither map picks it.
 */
import { textOf } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'

/** Moves a pick of the mode into `modeId`, for agents that carry the mode in an option. A given `modeId` wins. */
export function foldModeConfigOverride(adapter: AgentAdapter, overrides: LaunchOverrides): LaunchOverrides {
  const optionId = adapter.modeLevels?.modeConfigOptionId
  const picks = optionId ? [overrides.configOverrides?.[optionId], overrides.launchConfigOverrides?.[optionId]] : []
  if (!optionId || picks.every((pick) => pick === undefined)) return overrides

  const { configOverrides, launchConfigOverrides, ...others } = overrides
  const without = (options: LaunchOverrides['configOverrides'] = {}) => {
    const { [optionId]: _mode, ...rest } = options
    return rest
  }
  // Without a given `modeId`, the first pick with text counts, `configOverrides` before
  // `launchConfigOverrides`.
  const modeId = others.modeId ?? picks.map(textOf).find(Boolean)
  const folded = {
    ...others,
    ...(modeId && { modeId }),
    configOverrides: without(configOverrides),
    launchConfigOverrides: without(launchConfigOverrides),
  }
  return compactLaunchOverrides(folded) ?? {}
}
