import type { AgentPreset, LaunchOptions } from '#common/agents/selection/launch-options.ts'
import type { SettingsOption } from '#ui/work/agents/agent-options.ts'

/** One row of the settings panel: a choice among a few options. */
export interface SettingsGroup<Option extends SettingsOption = SettingsOption> {
  id: string
  label: string
  options: readonly Option[]
  selected: string
  /** Shown in place of the selected option's name. */
  selectedLabel?: string | undefined
  /** What the selected option means, in a word or two. */
  meaning?: string | undefined
  /** The selected option can be chosen once more, to confirm it. */
  reselects?: true
  onSelect: (value: string) => void
  /** Why nothing can be chosen. */
  unavailable?: string | undefined
}

/** The value that stands for having no preset. */
export const noPresetValue = 'orvane:no-preset'

interface PresetGroupSource {
  presets: readonly AgentPreset[]
  adapterId: string
  presetId: string | null
  /** Something else was picked since the preset was applied. */
  dirty: boolean
  labels: { label: string; none: string; changed: (name: string) => string }
  onPresetChange: ((id: string | null) => void) | undefined
  unavailable?: string | undefined
}

/** The row that applies a preset; missing when the agent has none, or none can be applied. */
export function buildPresetGroup(source: PresetGroupSource): SettingsGroup | undefined {
  const { adapterId, dirty, labels, onPresetChange, presetId, unavailable } = source
  const presets = source.presets.filter((preset) => preset.adapterId === adapterId)
  if (presets.length === 0 || !onPresetChange) return undefined
  const current = presets.find(({ id }) => id === presetId)
  return {
    id: 'preset',
    label: labels.label,
    options: [{ value: noPresetValue, name: labels.none }, ...presets.map(({ id, name }) => ({ value: id, name }))],
    selected: current?.id ?? noPresetValue,
    ...(current && dirty && { selectedLabel: labels.changed(current.name) }),
    onSelect: (value) => onPresetChange(value === noPresetValue ? null : value),
    ...(unavailable !== undefined && { unavailable }),
  }
}

interface SavePresetSource {
  adapterId: string
  adapterName: string
  presets: readonly AgentPreset[]
  current: AgentPreset | undefined
  /** Reads the settings that the preset is to hold, at the moment of saving. */
  options: () => LaunchOptions
  /** Applies a change to the presets as they are stored by then. */
  persist: (change: (presets: readonly AgentPreset[]) => AgentPreset[]) => Promise<unknown>
  afterOverwrite: () => void
  afterCreate: (id: string, options: LaunchOptions) => void
}

export interface SavePresetProps {
  adapterName: string
  /** The preset that can be overwritten. */
  current: Pick<AgentPreset, 'id' | 'name'> | undefined
  isNameTaken: (name: string) => boolean
  /** Without a name, the current preset is overwritten. */
  save: (name?: string) => Promise<void>
}

/** The list with this preset in the place of the one with its id, or at the end. */
export const putPreset = (presets: readonly AgentPreset[], preset: AgentPreset): AgentPreset[] =>
  presets.some(({ id }) => id === preset.id)
    ? presets.map((each) => (each.id === preset.id ? preset : each))
    : [...presets, preset]

const folded = (name: string) => name.trim().toLocaleLowerCase()

export function buildSavePresetProps(source: SavePresetSource): SavePresetProps {
  const { adapterId, adapterName, afterCreate, afterOverwrite, current, persist, presets } = source
  return {
    adapterName,
    current: current && { id: current.id, name: current.name },
    isNameTaken: (name) =>
      presets.some((preset) => preset.adapterId === adapterId && folded(preset.name) === folded(name)),
    async save(name) {
      const options = source.options()
      if (name === undefined) {
        if (!current) return
        await persist((stored) => putPreset(stored, { ...current, options }))
        return afterOverwrite()
      }
      const id = crypto.randomUUID()
      await persist((stored) => putPreset(stored, { id, name: name.trim(), adapterId, options }))
      afterCreate(id, options)
    },
  }
}
