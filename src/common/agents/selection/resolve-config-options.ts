/*
 * Works out which options to show and which value each one has. The overrides pick a base list,
 * the model reported by the selection may replace it with that model's own list, and then values
 * are laid on in order: catalogue, overrides, selection. Later ones win, but most selection values
 * count only if the option offers them.
 */
import { defaultModelKey, type ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { defaultOptionsOf, findModelOption, offers, optionsOfModel, valuesOf, withValue } from './config-options.ts'
import { matchCatalogValue } from './match-catalog-value.ts'

/** What a session or a composer shows as chosen now. */
export interface CurrentSelection {
  modelId?: string | null
  modeId?: string | null
  effortId?: string | null
  collaborationModeId?: string | null
}

/** The catalogue's options with the values that the overrides and then the selection give them. */
export function resolveConfigOptions(
  catalog: ModelCatalog,
  overrides: LaunchOverrides = {},
  selection: CurrentSelection = {},
  keepsCatalogModel = false,
): Pick<ModelCatalog, 'availableModes' | 'currentModeId'> & { configOptions: SessionConfigOption[] } {
  // A model whose own options were never read is still chosen in the model option of the default list.
  const base =
    optionsOfModel(catalog, overrides.modelId ?? catalog.defaultModelId ?? defaultModelKey) ??
    defaultOptionsOf(catalog) ??
    []
  // The reported model may be a name or part of an id, so it is matched against the base list
  // before its options can be looked up.
  const matchedModel = matchCatalogValue(selection.modelId, valuesOf(findModelOption(base)))
  const options = (matchedModel === null ? undefined : optionsOfModel(catalog, matchedModel)) ?? base
  const isModeOffered = options.some((option) => option.category === 'mode' && offers(option, selection.modeId))
  // A mode that no mode option offers is ignored here, and `currentModeId` falls back to the
  // override, then to the catalogue.
  const modeId = isModeOffered ? selection.modeId : undefined

  function withSelection(option: SessionConfigOption): SessionConfigOption {
    const ifOffered = (value: string | null | undefined) =>
      value && offers(option, value) ? withValue(option, value) : option
    switch (option.category) {
      case 'model':
        // `keepsCatalogModel` holds back only the shown value; the list above still follows the
        // matched model.
        if (keepsCatalogModel || !selection.modelId) return option
        // A model that the catalogue doesn't know is added to the choices, so that it can be shown
        // as current.
        return matchedModel === null ? withExtraValue(option, selection.modelId) : withValue(option, matchedModel)
      case 'mode':
        return modeId ? withValue(option, modeId) : option
      case 'thought_level':
        return ifOffered(selection.effortId)
      case 'collaboration_mode':
        return ifOffered(selection.collaborationModeId)
      default:
        return option
    }
  }

  return {
    availableModes: catalog.availableModes,
    currentModeId: modeId ?? overrides.modeId ?? catalog.currentModeId,
    configOptions: withOverrides(options, overrides).map(withSelection),
  }
}

export const withOverrides = (
  options: readonly SessionConfigOption[],
  { modelId, modeId, configOverrides, launchConfigOverrides }: LaunchOverrides,
): SessionConfigOption[] =>
  options.map((option) => {
    const { id, category } = option
    const own = category === 'mode' ? modeId : category === 'model' ? modelId : undefined
    // The dedicated mode or model pick beats an entry under the option's id, and session picks
    // beat launch picks. With `??` a false flag still counts as a value.
    const value = own ?? configOverrides?.[id] ?? launchConfigOverrides?.[id]
    return value === undefined ? option : withValue(option, value)
  })

function withExtraValue(option: SessionConfigOption, value: string): SessionConfigOption {
  if (option.type !== 'select' || offers(option, value)) return withValue(option, value)
  // Groups are flattened here: groups holding a and b, plus an unknown c, become the plain list a,
  // b, c, with c named by its id.
  return { ...option, currentValue: value, options: [...valuesOf(option), { value, name: value }] }
}
