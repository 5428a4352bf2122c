import {
  findModeOption,
  findModelOption,
  isLaunchTimeOption,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import { fitOverridesToCatalog } from '#common/agents/selection/fit-overrides.ts'
import { toSelectionOverrides, type LaunchOptions } from '#common/agents/selection/launch-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { ShownObservation } from '#common/session/observed-settings.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AccountCapabilities } from '#ui/work/agents/adapter-capabilities.ts'

/** Whether an option sets how long the agent thinks. */
export const isEffortOption = ({ category, type }: SessionConfigOption): boolean =>
  type === 'select' && category === 'thought_level'

/** Options that no row shows: they have a control of their own, or count only when the agent starts. */
export const isHiddenOption = (option: SessionConfigOption): boolean => isLaunchTimeOption(option)

interface CatalogCheck {
  /** The agent's offer is still being read. */
  isProbing: boolean
  terminalLaunch: boolean
  presetChosen: boolean
}

/** The selection without what the account's catalogue doesn't offer; null when nothing has to change. */
export function reconcileCatalogSelection(
  capabilities: AccountCapabilities | null | undefined,
  current: LaunchOptions,
  { isProbing, terminalLaunch, presetChosen }: CatalogCheck,
): Pick<LaunchOptions, 'modelId' | 'modeId' | 'configOverrides'> | null {
  if (!capabilities || capabilities.requiresOwnCatalog || isProbing || terminalLaunch || presetChosen) return null
  // The catalogue of another account doesn't tell what this one lacks.
  if (capabilities.catalogAccountKey === null || capabilities.catalogIsFallback) return null
  const fitted = fitOverridesToCatalog(capabilities, toSelectionOverrides({ ...current, launchConfigOverrides: {} }))
  const { modelId = null, modeId = null, configOverrides = {} } = fitted ?? {}
  const isSame =
    modelId === current.modelId &&
    modeId === current.modeId &&
    JSON.stringify(configOverrides) === JSON.stringify(current.configOverrides)
  return isSame ? null : { modelId, modeId, configOverrides }
}

interface LaunchState {
  overrides?: LaunchOverrides | undefined
  observed?: ShownObservation | undefined
  /** The options that a running session reports itself. */
  ownOptions?: readonly SessionConfigOption[] | undefined
  /** The session runs in another program, whose defaults nobody knows. */
  external?: boolean | undefined
}

export type DefaultedFields = Record<'model' | 'mode' | 'effort', boolean>

/** Which fields still follow the agent's defaults; nothing where that can't be said. */
export function defaultedSelectionFields(
  { external = false, observed = {}, overrides, ownOptions = [] }: LaunchState,
  capabilities: { configOptions?: readonly SessionConfigOption[] | undefined },
  catalog: AccountCapabilities | null | undefined,
  modeOverride: string | null,
  pending: Readonly<Record<string, OptionValue>>,
): DefaultedFields | undefined {
  if (ownOptions.length > 0 || external) return undefined
  const { configOverrides = {}, modelId, modeId } = fitOverridesToCatalog(catalog, overrides) ?? {}
  const options = (capabilities.configOptions ?? []).filter((option) => !isHiddenOption(option))
  const isChosen = (option: SessionConfigOption | undefined) =>
    option !== undefined && (pending[option.id] !== undefined || configOverrides[option.id] !== undefined)
  return {
    model: !modelId && !observed.modelId && !isChosen(findModelOption(options)),
    mode: !modeId && !modeOverride && !isChosen(findModeOption(options)),
    effort: !observed.effortId && !options.filter(isEffortOption).some(isChosen),
  }
}

/** The launch overrides with which another session would run like this one. */
export function selectionFromLiveOptions(
  options: readonly SessionConfigOption[],
  currentModeId: string | null | undefined,
  chosen: LaunchOverrides | undefined,
): LaunchOptions {
  const shown = options.filter((option) => !isHiddenOption(option))
  const model = findModelOption(shown)
  const mode = findModeOption(shown)
  const others = shown.filter((option) => option !== model && option !== mode)
  return {
    modelId: model ? String(model.currentValue) : null,
    modeId: (mode ? String(mode.currentValue) : currentModeId) ?? null,
    configOverrides: Object.fromEntries(others.map(({ id, currentValue }) => [id, currentValue as OptionValue])),
    launchConfigOverrides: { ...chosen?.launchConfigOverrides },
    ...(chosen?.mcpServers && { mcpServers: { ...chosen.mcpServers } }),
  }
}
