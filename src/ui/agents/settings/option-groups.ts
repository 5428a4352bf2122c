/*
 * Turns an agent's options and modes, with their current values, into what a settings panel draws:
 * a mode group, select groups, switches, a freedom label and a violation text. Options are first
 * narrowed to those that the strategy and the agent's terminal support allow, then split by type
 * into switches and sorted groups. The mode is worked out separately, because it can come from the
 * mode list or from a mode option. Nothing is stored here: picks go straight to `onMode` and
 * `onOption`, and the caller builds again with the new values.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import {
  findModelOption,
  findModeOption,
  isLaunchTimeOption,
  valuesOf,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import { defaultModelKey, type LaunchDefaults } from '#common/agents/capabilities.ts'
import type { ModeCap } from '#common/agents/mode-cap.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { orgCapViolation } from '#ui/work/agents/organisation.ts'
import type { SettingsGroup } from './presets.ts'
import { isEffortOption, type DefaultedFields } from './selection.ts'
import { booleanGroupToggle, type SettingToggle } from './settings-parts.tsx'

interface OptionGroupsSource {
  t: Translator
  /** The agent's options with their current values. */
  configOptions: readonly SessionConfigOption[]
  availableModes: readonly AgentMode[]
  /**
   * Null or undefined falls back to the mode option's own current value.
   */
  currentModeId: string | null | undefined
  strategy: SessionStrategy
  agent: Pick<AgentListEntry, 'fixedLevel' | 'modeLevels' | 'terminal'> | undefined
  /** Which fields still follow the agent's defaults. */
  defaults: DefaultedFields | undefined
  /** The effort that the agent applies by itself, as far as it is known. */
  effortByModel: LaunchDefaults['effortByModel']
  /** The most that an organisation allows an agent to do without asking. */
  orgModeCap: ModeCap | undefined
  onMode: (modeId: string) => void
  onOption: (option: SessionConfigOption, value: OptionValue) => void
}

export interface OptionGroups {
  /** Missing where the agent has only one mode. */
  mode: SettingsGroup | undefined
  /** The model first, then the effort. */
  groups: SettingsGroup[]
  toggles: SettingToggle[]
  /** Whether the agent asks before it edits, in a word or two, where that is known. */
  freedom: string | undefined
  /** Why the chosen mode isn't allowed, where it isn't. */
  violation: string | undefined
}

/** The agent's own choices as the rows of a panel. */
export function buildOptionGroups(source: OptionGroupsSource): OptionGroups {
  const { agent, availableModes, configOptions, defaults, effortByModel, onMode, onOption, orgModeCap, strategy, t } =
    source
  // Stays undefined outside the terminal and for an agent without a `terminal` entry; the checks
  // on `support` below then restrict nothing.
  const support = strategy === 'terminal' ? agent?.terminal : undefined
  const isOffered = (option: SessionConfigOption): boolean => {
    // Launch-time options get a row only for a terminal launch, and even then they must pass the
    // support checks that follow.
    if (isLaunchTimeOption(option) && strategy !== 'terminal') return false
    if (!support) return true
    // Compared by reference, so the options tested must be the very objects in `configOptions`,
    // not copies.
    if (option === findModelOption(configOptions)) return support.pickers.model
    // Without a `configOptionIds` list, every other option passes as long as `pickers.config` is
    // set; with one, only the listed ids do.
    return support.pickers.config && (support.configOptionIds?.includes(option.id) ?? true)
  }
  // The mode option is taken out of the rows because the mode group below covers it; otherwise the
  // choice would appear twice.
  const modeOption = findModeOption(configOptions)
  const options = configOptions.filter((option) => option !== modeOption && isOffered(option))

  // Serves only as the key into `effortByModel`, so an agent without a model value is looked up
  // under `defaultModelKey`.
  const modelId = String(findModelOption(configOptions)?.currentValue ?? defaultModelKey)
  const defaultEffortOf = (option: SessionConfigOption): string => {
    const level = effortByModel?.[modelId]
    if (!level) return t('composer.settings.defaultEffort')
    // A level that the option doesn't list is shown by its raw id. With `effortByModel` holding
    // `high` for the current model and a value `high` named "High", the label gets "High".
    const name = valuesOf(option).find(({ value }) => value === level)?.name ?? level
    return t('composer.settings.defaultEffort.level', { level: name })
  }
  const groupOf = (option: SessionConfigOption): SettingsGroup => {
    const isModel = option.category === 'model'
    const isEffort = isEffortOption(option)
    // Falsy for an option that is neither model nor effort, so such a row shows the name of its
    // selected value even when nobody picked it.
    const isDefault = isModel ? defaults?.model : isEffort && defaults?.effort
    return {
      id: option.id,
      label: isModel ? t('composer.settings.model') : isEffort ? t('composer.settings.effort') : option.name,
      options: valuesOf(option),
      selected: String(option.currentValue),
      ...(isDefault && { selectedLabel: isModel ? t('composer.settings.defaultModel') : defaultEffortOf(option) }),
      onSelect: (value) => onOption(option, value),
    }
  }
  // The sort is stable, so options of rank 2 keep the agent's order: ranks 2, 1, 2, 0 come out as
  // model, effort, then the two others as they stood.
  const rankOf = (option: SessionConfigOption) => (option.category === 'model' ? 0 : isEffortOption(option) ? 1 : 2)
  const groups: SettingsGroup[] = []
  const toggles: SettingToggle[] = options
    .filter(({ type }) => type === 'boolean')
    .map((option) => ({
      key: option.id,
      name: option.name,
      description: option.description ?? undefined,
      checked: option.currentValue === true,
      onChange: (checked) => onOption(option, checked),
    }))
  const selects = options.filter(({ type }) => type === 'select')
  for (const group of selects.toSorted((one, other) => rankOf(one) - rankOf(other)).map(groupOf)) {
    // A select that `booleanGroupToggle` can turn into a switch joins the toggles, after those of
    // real boolean options; the rest stay rows.
    const toggle = booleanGroupToggle(group)
    if (toggle) toggles.push(toggle)
    else groups.push(group)
  }

  // An agent without a mode list may still describe its modes as values of the mode option; these
  // are reshaped so that `value` becomes `id`.
  const modes: readonly AgentMode[] =
    availableModes.length > 0
      ? availableModes
      : valuesOf(modeOption).map(({ value, ...mode }) => ({ id: value, ...mode }))
  // Ends as an empty string when no source names a mode, which also leaves `violation` undefined
  // at the end.
  const selected = source.currentModeId ?? String(modeOption?.currentValue ?? '')
  const isGranted = configOptions.some(
    ({ category, currentValue }) => category === 'permissions' && currentValue === 'on',
  )
  // A permissions option that is switched on outranks the mode's own level. Otherwise a mode
  // missing from `modeLevels` for this strategy falls back to `fixedLevel`, and with neither there
  // is no freedom label.
  const level = isGranted ? 'full' : (agent?.modeLevels?.[strategy][selected] ?? agent?.fixedLevel)
  const freedom = level && t(`composer.settings.freedom.${level}`)
  const violationOf = (modeId: string) =>
    orgCapViolation(t, { orgModeCap }, { overrides: { modeId }, availableModes: modes, strategy }) ?? undefined
  // Leaving out the row doesn't drop `freedom` or `violation`: both are still returned, so a
  // single mode that breaks the cap is reported. The default label is used only when the selected
  // id matches no listed mode.
  const mode: SettingsGroup | undefined =
    modes.length < 2 || support?.pickers.mode === false
      ? undefined
      : {
          id: 'mode',
          label: t('composer.settings.mode'),
          options: modes.map(({ description, id, name }) => ({
            value: id,
            name,
            description: description ?? undefined,
            disabledReason: violationOf(id),
          })),
          selected,
          ...(defaults?.mode &&
            !modes.some(({ id }) => id === selected) && { selectedLabel: t('composer.settings.defaultMode') }),
          meaning: freedom,
          reselects: true,
          onSelect: onMode,
        }
  return { mode, groups, toggles, freedom, violation: selected ? violationOf(selected) : undefined }
}
