/*
 * Converts between the agent choice that is stored with an automation or action and the launch
 * overrides that are edited. Reading accepts a preset reference, a snapshot of picks or the legacy
 * form; writing yields a preset reference, a snapshot or an empty object.
 */
import {
  isLegacySelection,
  isPresetSelection,
  isSnapshotSelection,
  parseAgentSelection,
  type AgentSelection,
} from '#common/agents/selection/agent-selection.ts'
import type { AgentPreset } from '#common/agents/selection/launch-options.ts'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'

/**
 * Reads the stored agent of an automation or action as launch overrides. Without a stored one, it is that of a new
 * task.
 */
export function overridesOfAgentConfig(agentConfig: unknown, presets: readonly AgentPreset[]): SessionLaunchOverrides {
  const selection = parseAgentSelection(agentConfig)
  if (isPresetSelection(selection)) {
    const { presetId, accountId, adapterId } = selection
    // The preset may be gone. The stored adapter and account still apply then, but `presetId`
    // becomes null and the options fall back to the defaults.
    const preset = presets.find(({ id }) => id === presetId)
    return {
      ...noLaunchOverrides,
      ...preset?.options,
      adapterIdOverride: adapterId ?? preset?.adapterId ?? null,
      accountId,
      presetId: preset ? presetId : null,
    }
  }
  // The legacy form nests its picks one level deeper. Anything else unknown counts as no picks,
  // which leaves the defaults.
  const picks = isLegacySelection(selection) ? selection.legacy : isSnapshotSelection(selection) ? selection : {}
  const { accountId, modelId, modeId, configOverrides, launchConfigOverrides } = { ...noLaunchOverrides, ...picks }
  return {
    ...noLaunchOverrides,
    adapterIdOverride: picks.adapterId ?? null,
    accountId,
    modelId,
    modeId,
    configOverrides,
    launchConfigOverrides,
  }
}

export function agentConfigOf(value: SessionLaunchOverrides): AgentSelection {
  const { adapterIdOverride: adapterId, accountId, presetId, presetEdited } = value
  // Without an adapter the other picks are dropped as well.
  if (adapterId === null) return {}
  // An untouched preset is stored by its id, so later changes to it take effect on reading. An
  // edited one is stored as separate picks.
  if (presetId !== null && !presetEdited) return { schemaVersion: 2, presetId, adapterId, accountId }
  const { modelId, modeId, configOverrides, launchConfigOverrides } = value
  return { schemaVersion: 2, adapterId, accountId, modelId, modeId, configOverrides, launchConfigOverrides }
}
