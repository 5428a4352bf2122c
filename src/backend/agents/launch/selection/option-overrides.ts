import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import {
  defaultOptionsOf,
  findModelOption,
  findModeOption,
  findOption,
  isLaunchTimeOption,
  optionsOfModel,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'

/** The overrides with which a new agent would run as a session does now. @uncalled */
export function overridesFromConfigOptions(
  options: readonly SessionConfigOption[],
  currentModeId: string | null | undefined,
): LaunchOverrides | undefined {
  const model = findModelOption(options)
  const others = options.filter(
    (option) => option !== model && option.category !== 'model' && option.category !== 'mode',
  )
  return compactLaunchOverrides({
    modelId: model && String(model.currentValue ?? ''),
    modeId: String(findModeOption(options)?.currentValue || currentModeId || ''),
    configOverrides: Object.fromEntries(
      others.flatMap(({ id, currentValue }) => ((currentValue ?? '') === '' ? [] : [[id, currentValue]])),
    ),
  })
}

/** Turns a changed option into an override: the model and the mode have members of their own. */
export function configOptionToOverride(
  capabilities: { cached(adapterId: string, accountId: string | null): ModelCatalog | undefined },
  adapter: AgentAdapter,
  optionId: string,
  value: OptionValue,
  accountId: string | null,
  modelId: string | undefined,
): LaunchOverrides {
  if (optionId === 'model') return { modelId: String(value) }
  if (optionId === adapter.modeLevels?.modeConfigOptionId) return { modeId: String(value) }
  const catalog = capabilities.cached(adapter.id, accountId)
  const category = findOption(Object.values(catalog?.configOptionsByModel ?? {}).flat(), optionId)?.category
  if (category === 'model') return { modelId: String(value) }
  if (category === 'mode') return { modeId: String(value) }
  // The same option may be a launch-time one with some models only, and a launch drops what stands in the wrong place.
  const options = catalog && (optionsOfModel(catalog, modelId ?? '') ?? defaultOptionsOf(catalog))
  const option = findOption(options ?? [], optionId)
  return { [option && isLaunchTimeOption(option) ? 'launchConfigOverrides' : 'configOverrides']: { [optionId]: value } }
}
