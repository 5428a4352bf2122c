/*
 * Trims stored launch picks to what a model catalogue offers now. The model is settled first,
 * because it decides which options and modes the other picks are measured against. Pruning works
 * in place on copies, and the result is compacted at the end.
 */
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import {
  defaultOptionsOf,
  findModeOption,
  findOption,
  isLaunchTimeOption,
  modelIdsOf,
  optionsOfModel,
  valuesOf,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import type { OptionValues } from '#common/agents/selection/launch-options.ts'

/** Removes or corrects, in place, what the options don't take. True when anything changed. */
export function pruneConfigOverrides(
  values: OptionValues,
  options: readonly SessionConfigOption[],
  isLaunchTime: boolean,
): boolean {
  let isChanged = false
  // Object.entries lists the pairs up front, so deleting from `values` doesn't disturb the loop.
  for (const [id, value] of Object.entries(values)) {
    const option = findOption(options, id)
    // An option of the other kind counts as unknown, which keeps launch-time picks and session
    // picks in their own maps.
    const fitted = option && isLaunchTimeOption(option) === isLaunchTime ? fitValue(option, value) : undefined
    if (fitted === undefined) delete values[id]
    else values[id] = fitted
    isChanged ||= fitted !== value
  }
  return isChanged
}

function fitValue(option: SessionConfigOption, value: OptionValue): OptionValue | undefined {
  // Corrects text to a flag: 'false' becomes false, 'yes' becomes undefined. The caller must
  // compare with undefined, since false is a valid result.
  if (option.type === 'boolean') return [true, false].find((flag) => String(flag) === String(value))
  const offered = valuesOf(option).map((choice) => choice.value)
  return typeof value === 'string' ? keptAmong(offered, value) : undefined
}

/** An agent that lists nothing refuses nothing. */
const keptAmong = (offered: readonly string[], value: string | undefined) =>
  value !== undefined && (offered.length === 0 || offered.includes(value)) ? value : undefined

/** Picks that may have been made for an earlier version of the agent, as far as it offers them now. */
export function fitOverridesToCatalog(
  catalog: ModelCatalog | null | undefined,
  overrides: LaunchOverrides | undefined,
): LaunchOverrides | undefined {
  // Without a catalogue there is nothing to measure against, so the picks return unchanged.
  if (!overrides || !catalog) return overrides
  const defaultOptions = defaultOptionsOf(catalog)
  const modelId = keptAmong(modelIdsOf(defaultOptions ?? []), overrides.modelId || undefined)
  // A refused model falls back to the default options. A kept model without a list of its own
  // gives undefined, and then neither map is pruned.
  const options = modelId === undefined ? defaultOptions : optionsOfModel(catalog, modelId)
  const ownModes = valuesOf(findModeOption(options ?? [])).map(({ value }) => value)
  // Modes offered as an option take precedence over the catalogue's own list.
  const modes = ownModes.length > 0 ? ownModes : catalog.availableModes.map(({ id }) => id)
  const configOverrides = { ...overrides.configOverrides }
  const launchConfigOverrides = { ...overrides.launchConfigOverrides }
  if (options) {
    pruneConfigOverrides(configOverrides, options, false)
    // Launch-time picks stay untouched while the catalogue marks its launch options as unverified.
    if (!catalog.launchOptionsUnverified) pruneConfigOverrides(launchConfigOverrides, options, true)
  }
  const modeId = keptAmong(modes, overrides.modeId)
  return compactLaunchOverrides({ ...overrides, modelId, modeId, configOverrides, launchConfigOverrides })
}
