/*
 * Connects the stored presets with a launch choice that its owner holds. The stored setting is
 * parsed and goes into the preset menu and the save form; both report back through apply, which
 * hands a complete new choice to onChange.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentPresetsKey, parseAgentPresets, type LaunchOptions } from '#common/agents/selection/launch-options.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import type { AgentSettings } from './composer-agent-settings.tsx'
import { buildPresetGroup, buildSavePresetProps } from './presets.ts'

/** The presets for an agent that isn't started yet. */
export function useLaunchPresets(
  agent: Pick<AgentListEntry, 'id' | 'name'> | undefined,
  value: SessionLaunchOverrides,
  onChange: (value: SessionLaunchOverrides) => void,
): Pick<AgentSettings, 'preset' | 'savePreset'> {
  const t = useTranslation()
  const { loaded, value: stored } = useAppSetting(agentPresetsKey)
  const presets = parseAgentPresets(stored)
  // A save parses the stored value it is given as before, so the change builds on that and not on
  // the list from this render.
  const { mutateAsync: store } = useChangeSharedSetting()
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (!agent || !loaded) return {}

  const { accountId, adapterIdOverride, configOverrides, launchConfigOverrides, mcpServers, modeId, modelId } = value
  const options: LaunchOptions = { modelId, modeId, configOverrides, launchConfigOverrides, mcpServers }
  // Starts from noLaunchOverrides, so options that chosen doesn't name are reset, while the agent
  // and account stay. The presetEdited mark of value isn't carried over.
  const apply = (presetId: string | null, chosen: Partial<LaunchOptions> = {}) =>
    onChange({ ...noLaunchOverrides, ...chosen, adapterIdOverride, accountId, presetId })
  // Undefined when no preset is applied or its id is no longer in the list.
  const current = presets.find(({ id }) => id === value.presetId)
  return {
    preset: buildPresetGroup({
      presets,
      adapterId: agent.id,
      presetId: value.presetId,
      dirty: value.presetEdited === true,
      labels: {
        label: t('composer.settings.preset'),
        none: t('composer.settings.preset.none'),
        changed: (name) => t('composer.settings.preset.changed', { name }),
      },
      // Without a preset, the agent makes its own choices again.
      onPresetChange: (id) => apply(id, presets.find((preset) => preset.id === id)?.options),
    }),
    savePreset: buildSavePresetProps({
      adapterId: agent.id,
      adapterName: agent.name,
      presets,
      current,
      options: () => options,
      persist: (change) => store({ key: agentPresetsKey, change: (before) => change(parseAgentPresets(before)) }),
      afterOverwrite: () => apply(value.presetId, options),
      afterCreate: apply,
    }),
  }
}
