import {
  isLegacySelection,
  isPresetSelection,
  isSnapshotSelection,
  type AgentSelection,
  type PresetSelection,
  type SnapshotSelection,
} from './agent-selection.ts'
import { defaultPresetId, normalizePresetOptions, type AgentPreset, type LaunchOptions } from './launch-options.ts'

/** With what an agent starts when nothing else is picked. */
export interface StartingAgentDefaults {
  adapterId: string | null
  /** It belongs to `adapterId`, and nothing else was picked since. */
  defaultPresetId: string | null
  optionsByAgent: Readonly<Record<string, LaunchOptions>>
  /** By adapter id; an agent that isn't listed runs under its own login. */
  accountByAgent: Readonly<Record<string, string | null>>
}

export interface SelectionGround {
  defaults: StartingAgentDefaults
  /** The ids of the agents that can be chosen; the first stands in for a default agent that isn't among them. */
  available: readonly string[]
  presets: readonly AgentPreset[]
  isBeingRemoved: (accountId: string) => boolean
}

export interface ResolvedSelection {
  adapterId: string | null
  accountId: string | null
  /** Nothing in the selection fixed the agent. */
  inherited: boolean
  presetId: string | null
  options: LaunchOptions
  /** What stood in for a preset that is gone: the defaults' options for the agent, or the agent's own. */
  presetFallback: 'agent' | 'default' | null
}

type Ground = Omit<SelectionGround, 'presets'>

export function resolveAgentSelection(selection: AgentSelection, ground: SelectionGround): ResolvedSelection {
  if (isPresetSelection(selection)) return resolvePreset(selection, ground)
  const snapshot = snapshotLegacySelection(selection, ground)
  if (snapshot) {
    const { adapterId, accountId } = snapshot
    return { ...noAgent(), adapterId, accountId, options: normalizePresetOptions(snapshot) }
  }
  const { defaults, presets } = ground
  const adapterId = chooseAgent(null, ground)
  if (!adapterId) return { ...noAgent(), inherited: true }
  const presetId = adapterId === defaults.adapterId ? defaults.defaultPresetId : null
  // It may have been saved anew since the defaults were.
  const preset = presets.find((one) => one.id === presetId && one.adapterId === adapterId)
  return {
    adapterId,
    accountId: chooseAccount(adapterId, null, ground),
    inherited: true,
    presetId,
    options: preset?.options ?? normalizePresetOptions(defaults.optionsByAgent[adapterId]),
    presetFallback: null,
  }
}

function resolvePreset(selection: PresetSelection, ground: SelectionGround): ResolvedSelection {
  const preset = ground.presets.find(({ id }) => id === selection.presetId)
  const adapterId = chooseAgent(preset?.adapterId ?? selection.adapterId, ground)
  if (!adapterId) return { ...noAgent(), presetFallback: 'agent' }
  const accountId = selection.adapterId === adapterId ? selection.accountId : chooseAccount(adapterId, null, ground)
  const chosen = { ...noAgent(), adapterId, accountId }
  if (preset?.adapterId === adapterId) return { ...chosen, presetId: preset.id, options: preset.options }
  const options = ground.defaults.optionsByAgent[adapterId]
  const presetFallback = selection.presetId === defaultPresetId ? null : options ? 'default' : 'agent'
  return { ...chosen, options: normalizePresetOptions(options), presetFallback }
}

/** The selection as an explicit pick; null when it makes none, or its agent cannot be had. */
export function snapshotLegacySelection(selection: AgentSelection, ground: Ground): SnapshotSelection | null {
  if (isSnapshotSelection(selection)) return ground.available.includes(selection.adapterId) ? selection : null
  if (!isLegacySelection(selection)) return null
  const { legacy: pick } = selection
  const adapterId = chooseAgent(pick.adapterId, ground)
  if (!adapterId) return null
  const options = normalizePresetOptions(ground.defaults.optionsByAgent[adapterId])
  return {
    schemaVersion: 2,
    adapterId,
    accountId: chooseAccount(adapterId, pick.adapterId === adapterId ? pick.accountId : null, ground),
    modelId: pick.modelId ?? options.modelId,
    modeId: pick.modeId ?? options.modeId,
    configOverrides: { ...options.configOverrides, ...pick.configOverrides },
    launchConfigOverrides: { ...options.launchConfigOverrides, ...pick.launchConfigOverrides },
  }
}

const noAgent = (): ResolvedSelection => ({
  adapterId: null,
  accountId: null,
  inherited: false,
  presetId: null,
  options: normalizePresetOptions(undefined),
  presetFallback: null,
})

const chooseAgent = (wanted: string | null | undefined, { available, defaults }: Ground) =>
  [wanted, defaults.adapterId].find((id) => id && available.includes(id)) ?? available[0]

function chooseAccount(adapterId: string, wanted: string | null | undefined, ground: Ground): string | null {
  const standard = ground.defaults.accountByAgent[adapterId]
  return wanted ?? (standard && !ground.isBeingRemoved(standard) ? standard : null)
}
