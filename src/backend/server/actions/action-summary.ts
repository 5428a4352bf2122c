/*
 * Reduces an edit to lengths, counts and choices for a usage report. The definition supplies the
 * lengths and the agent's selection, and the setting after the edit supplies the counts.
 */
import { isBuiltInActionId, type ActionChange, type ActionsSetting } from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import {
  isLegacySelection,
  isPresetSelection,
  isSnapshotSelection,
  parseAgentSelection,
  type LegacySelection,
} from '#common/agents/selection/agent-selection.ts'

/** Describes an edit for usage reports, without a custom action's id or anything that the person wrote. */
export function summarizeActionEdit(
  { operation, id }: ActionChange,
  definition: PromptPreset | undefined,
  { custom, overrides }: ActionsSetting,
) {
  // Restoring all defaults has no id, so it counts as not custom and reports a null action.
  const isCustom = id !== null && !isBuiltInActionId(id)
  // The default preset without an agent is read as the empty selection.
  const selection = parseAgentSelection(definition?.agentConfig)
  // Only legacy and snapshot selections carry a model, mode and options of their own. A preset
  // selection leaves the picks empty and tells just its adapter, further down.
  const picks: LegacySelection['legacy'] = isLegacySelection(selection)
    ? selection.legacy
    : isSnapshotSelection(selection)
      ? selection
      : {}
  // Without a definition, as after a deletion, the lengths are null and the targets empty. A title
  // 'Tidy' is reported as 4.
  return {
    operation,
    action: isCustom ? 'custom' : id,
    isCustom,
    targets: [...(definition?.targets ?? [])],
    titleLength: definition?.title.length ?? null,
    contentLength: definition?.content.length ?? null,
    agentOrigin: Object.keys(selection).length > 0 ? 'action-pinned' : 'inherited',
    adapterId: (isPresetSelection(selection) ? selection.adapterId : picks.adapterId) ?? null,
    modelId: picks.modelId ?? null,
    modeId: picks.modeId ?? null,
    configOptions: picks.configOverrides ?? {},
    launchConfigOptions: picks.launchConfigOverrides ?? {},
    customCount: custom.length,
    overriddenCount: Object.keys(overrides).length,
  }
}
