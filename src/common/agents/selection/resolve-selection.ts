import {
  isLegacySelection,
  isPresetSelection,
  isSnapshotSelection,
  type AgentSelection,
  type PresetSelection,
} from './agent-selection.ts'
import { defaultPresetId, normalizePresetOptions, type AgentPreset, type LaunchOptions } from './launch-options.ts'

/** What an agent starts with when nothing else is picked. */
export interface StartingAgentDefaults {
  adapterId: string | null
  /** The default preset. It belongs to `adapterId`, and nothing else was picked since. */
  defaultPresetId: string | null
  optionsByAgent: Readonly<Record<string, LaunchOptions>>
  /** The account of each agent, by adapter id. An agent that isn't listed runs under its own login. */
  accountByAgent: Readonly<Record<string, string | null>>
}

export interface SelectionGround {
  defaults: StartingAgentDefaults
  /** The ids of the agents that can be chosen. */
  available: readonly string[]
  /** The agent for a person who has neither chosen nor used one yet. */
  firstChoice: string | null
  presets: readonly AgentPreset[]
}

/** `unavailable`: what was chosen can't be had, and nothing stands in for it. Its agent is null when only a preset named it. */
export type ResolvedSelection = ChosenAgent | { is: 'unavailable'; adapterId: string | null } | { is: 'none' }

export interface ChosenAgent {
  is: 'agent'
  adapterId: string
  accountId: string | null
  /** Nothing in the selection fixed the agent. */
  inherited: boolean
  presetId: string | null
  options: LaunchOptions
  /** What stood in for the options of a preset that is gone: the defaults' for the agent, or the agent's own. */
  presetFallback: 'agent' | 'default' | null
}

export function resolveAgentSelection(selection: AgentSelection, ground: SelectionGround): ResolvedSelection {
  if (isPresetSelection(selection)) return resolvePreset(selection, ground)
  if (isSnapshotSelection(selection)) {
    const { adapterId, accountId } = selection
    return choose(adapterId, ground, { accountId, options: normalizePresetOptions(selection) })
  }
  const pick = isLegacySelection(selection) ? selection.legacy : {}
  if (Object.keys(pick).length === 0) return inheritAgent(ground)
  const adapterId = pick.adapterId ?? defaultAgentOf(ground)
  if (adapterId === null) return { is: 'none' }
  return choose(adapterId, ground, {
    accountId: (pick.adapterId && pick.accountId) || defaultAccountOf(adapterId, ground),
    options: completeOptions(pick, normalizePresetOptions(ground.defaults.optionsByAgent[adapterId])),
  })
}

function inheritAgent(ground: SelectionGround): ResolvedSelection {
  const { defaults, presets } = ground
  const adapterId = defaultAgentOf(ground)
  if (adapterId === null) return { is: 'none' }
  const presetId = adapterId === defaults.adapterId ? defaults.defaultPresetId : null
  // It may have been saved anew since the defaults were.
  const preset = presets.find((one) => one.id === presetId && one.adapterId === adapterId)
  return choose(adapterId, ground, {
    accountId: defaultAccountOf(adapterId, ground),
    inherited: true,
    presetId,
    options: preset?.options ?? normalizePresetOptions(defaults.optionsByAgent[adapterId]),
  })
}

function resolvePreset(selection: PresetSelection, ground: SelectionGround): ResolvedSelection {
  const preset = ground.presets.find(({ id }) => id === selection.presetId)
  const adapterId = preset?.adapterId ?? selection.adapterId
  if (adapterId === null) return { is: 'unavailable', adapterId }
  const accountId = selection.adapterId === adapterId ? selection.accountId : defaultAccountOf(adapterId, ground)
  if (preset) return choose(adapterId, ground, { accountId, presetId: preset.id, options: preset.options })
  const options = ground.defaults.optionsByAgent[adapterId]
  const presetFallback = selection.presetId === defaultPresetId ? null : options ? 'default' : 'agent'
  return choose(adapterId, ground, { accountId, options: normalizePresetOptions(options), presetFallback })
}

const choose = (
  adapterId: string,
  { available }: SelectionGround,
  facts: Pick<ChosenAgent, 'accountId' | 'options'> & Partial<ChosenAgent>,
): ResolvedSelection =>
  available.includes(adapterId)
    ? { is: 'agent', adapterId, inherited: false, presetId: null, presetFallback: null, ...facts }
    : { is: 'unavailable', adapterId }

/** An older pick names only what differed from the defaults. */
const completeOptions = (pick: Partial<Omit<LaunchOptions, 'mcpServers'>>, options: LaunchOptions): LaunchOptions => ({
  ...options,
  modelId: pick.modelId ?? options.modelId,
  modeId: pick.modeId ?? options.modeId,
  configOverrides: { ...options.configOverrides, ...pick.configOverrides },
  launchConfigOverrides: { ...options.launchConfigOverrides, ...pick.launchConfigOverrides },
})

const defaultAgentOf = ({ defaults, firstChoice }: SelectionGround) => defaults.adapterId ?? firstChoice
const defaultAccountOf = (adapterId: string, { defaults }: SelectionGround) =>
  defaults.accountByAgent[adapterId] ?? null
