/*
 * Cleans stored launch options and presets and converts them into the overrides that a session
 * start takes. Reading fills gaps with null or empty maps, so later code finds a full form;
 * converting turns those gaps back into absent members.
 */
import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { compactLaunchOverrides } from './launch-overrides.ts'

export type OptionValues = NonNullable<LaunchOverrides['configOverrides']>

/** The full form of a pick, inside a selection or a preset. */
export interface LaunchOptions {
  modelId: string | null
  modeId: string | null
  configOverrides: OptionValues
  launchConfigOverrides: OptionValues
  /**
   * Absent, not empty, when no server has a boolean entry.
   */
  mcpServers?: LaunchOverrides['mcpServers']
}

export interface AgentPreset {
  id: string
  name: string
  adapterId: string
  options: LaunchOptions
}

/** The setting that holds the stored presets. */
export const agentPresetsKey = 'agents.presets'

/** Names the starting-agent defaults, and never a stored preset. */
export const defaultPresetId = 'default'

/**
 * Keeps the entries whose typeof is listed: with 'string' and 'boolean', `{ a: 'x', b: 1, c: false
 * }` becomes `{ a: 'x', c: false }`. Null has the type 'object' and falls out.
 */
const entriesOfType = (map: unknown, ...types: string[]) =>
  Object.fromEntries(Object.entries(recordOf(map) ?? {}).filter(([, value]) => types.includes(typeof value)))

export const cleanOptionValues = (map: unknown) => entriesOfType(map, 'string', 'boolean') as OptionValues

export function normalizePresetOptions(value: unknown): LaunchOptions {
  const stored = recordOf(value) ?? {}
  const mcpServers = entriesOfType(stored.mcpServers, 'boolean') as Record<string, boolean>
  return {
    modelId: textOf(stored.modelId) ?? null,
    modeId: textOf(stored.modeId) ?? null,
    configOverrides: cleanOptionValues(stored.configOverrides),
    launchConfigOverrides: cleanOptionValues(stored.launchConfigOverrides),
    ...(Object.keys(mcpServers).length > 0 && { mcpServers }),
  }
}

export function parseAgentPresets(value: unknown): AgentPreset[] {
  const presets = new Map<string, AgentPreset>()
  for (const stored of Array.isArray(value) ? value.filter(isRecord) : []) {
    const [id, name, adapterId] = [textOf(stored.id), textOf(stored.name)?.trim(), textOf(stored.adapterId)]
    // The first usable preset keeps an id and later duplicates are skipped. A malformed one
    // doesn't occupy its id, since it never reaches the map. The id is trimmed only for this test
    // and stored as it came, unlike the name.
    if (!id?.trim() || id === defaultPresetId || presets.has(id)) continue
    if (!name || !adapterId || !isRecord(stored.options)) continue
    presets.set(id, { id, name, adapterId, options: normalizePresetOptions(stored.options) })
  }
  // A Map keeps insertion order, so the presets stay in their stored order.
  return [...presets.values()]
}

export function toSelectionOverrides(options: LaunchOptions): LaunchOverrides | undefined {
  const { modelId, modeId, configOverrides, launchConfigOverrides, mcpServers } = options
  // The maps are copied so that the result doesn't share them with the preset. With nothing picked
  // at all the outcome is undefined.
  return compactLaunchOverrides({
    modelId: modelId ?? undefined,
    modeId: modeId ?? undefined,
    configOverrides: { ...configOverrides },
    launchConfigOverrides: { ...launchConfigOverrides },
    mcpServers: { ...mcpServers },
  })
}

export const parseLaunchOverrides = (text: string | null | undefined) =>
  toSelectionOverrides(normalizePresetOptions(parseJson(text ?? '')))
