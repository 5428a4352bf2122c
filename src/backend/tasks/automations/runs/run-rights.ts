import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { isRestrictingMode } from '#backend/agents/launch/mode-levels.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'

/** Whether an option of the agent says what it may do. For an agent whose levels aren't known, every option counts. */
export const isRight = ({ modeLevels }: AgentAdapter, optionId: string): boolean =>
  !modeLevels || optionId === modeLevels.modeConfigOptionId || modeLevels.permissionOptions?.includes(optionId) === true

/**
 * The options with which a session continues for the next run of its automation. The person may have given the agent
 * more rights while they worked with it, which must not hold when nobody watches. A mode in which the agent changes
 * nothing by itself stays.
 */
export function overridesForRun(
  adapter: AgentAdapter,
  stored: LaunchOverrides,
  ofAutomation: LaunchOverrides,
): LaunchOverrides {
  const before = foldModeConfigOverride(adapter, stored)
  const given = foldModeConfigOverride(adapter, ofAutomation)
  const withGivenRights = (member: 'configOverrides' | 'launchConfigOverrides') =>
    Object.fromEntries([
      ...Object.entries(before[member] ?? {}).filter(([id]) => !isRight(adapter, id)),
      ...Object.entries(given[member] ?? {}).filter(([id]) => isRight(adapter, id)),
    ])
  const isHeldBack = before.modeId !== undefined && isRestrictingMode(adapter, before.modeId, 'acp')
  const overrides = {
    ...before,
    modeId: isHeldBack ? before.modeId : given.modeId,
    configOverrides: withGivenRights('configOverrides'),
    launchConfigOverrides: withGivenRights('launchConfigOverrides'),
  }
  return compactLaunchOverrides(overrides) ?? {}
}
