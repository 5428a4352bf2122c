/*
 * Reads a stored agent pick into one of four forms: empty, preset, full snapshot or partial legacy
 * pick. A usable preset reference is taken first; otherwise the single fields are cleaned and
 * their number decides between the remaining forms. The guards then tell the forms apart by a key
 * that only one of them has.
 */
import { isRecord, textOf, type JsonRecord } from '#common/json/read.ts'
import { cleanOptionValues, defaultPresetId, type LaunchOptions } from './launch-options.ts'

/** A pick of an agent as it is stored. The empty one inherits everything from the starting-agent defaults. */
export type AgentSelection = Record<string, never> | PresetSelection | SnapshotSelection | LegacySelection

export interface PresetSelection {
  schemaVersion: 2
  presetId: string
  /**
   * Used when the preset no longer exists; a preset that is found brings its own agent.
   */
  adapterId: string | null
  accountId: string | null
}

interface Picks extends Omit<LaunchOptions, 'mcpServers'> {
  adapterId: string
  accountId: string | null
}

export interface SnapshotSelection extends Picks {
  schemaVersion: 2
}

/** An older, partial pick; the defaults complete it. */
export interface LegacySelection {
  legacy: Partial<Picks>
}

export const isPresetSelection = (selection: AgentSelection): selection is PresetSelection => 'presetId' in selection
export const isLegacySelection = (selection: AgentSelection): selection is LegacySelection => 'legacy' in selection
export const isSnapshotSelection = (selection: AgentSelection): selection is SnapshotSelection => 'modelId' in selection

/**
 * Must equal the number of fields that `cleanPicks` can set: two ids of agent and account, model,
 * mode and two maps. If they differ, full snapshots are read as legacy picks.
 */
const pickCount = 6

/** Never fails: what doesn't fit is dropped field by field, and what is left decides the form. */
export function parseAgentSelection(value: unknown): AgentSelection {
  if (!isRecord(value)) return {}
  const { schemaVersion, adapterId, accountId, legacy } = value
  const presetId = textOf(value.presetId)
  if (schemaVersion === 2 && presetId && isIdOrNull(adapterId) && isIdOrNull(accountId)) {
    // The default preset without an agent fixes nothing, so it becomes the empty pick.
    return presetId === defaultPresetId && adapterId === null ? {} : { schemaVersion, presetId, adapterId, accountId }
  }
  const picks = cleanPicks(isRecord(legacy) ? legacy : value)
  const count = Object.keys(picks).length
  if (count === 0) return {}
  // Five of the six fields make a legacy pick, which the defaults complete later.
  const isSnapshot = !isRecord(legacy) && schemaVersion === 2 && count === pickCount
  return isSnapshot ? { schemaVersion, ...(picks as Picks) } : { legacy: picks }
}

const isIdOrNull = (value: unknown): value is string | null => value === null || textOf(value) !== undefined

function cleanPicks(stored: JsonRecord): Partial<Picks> {
  const adapterId = textOf(stored.adapterId)
  const picks: Partial<Picks> = adapterId ? { adapterId } : {}
  for (const id of ['accountId', 'modelId', 'modeId'] as const) {
    // Null and unfit values are both stored as null and count as present; only undefined leaves
    // the field out.
    if (stored[id] !== undefined) picks[id] = textOf(stored[id]) ?? null
  }
  for (const map of ['configOverrides', 'launchConfigOverrides'] as const) {
    if (stored[map] !== undefined) picks[map] = cleanOptionValues(stored[map])
  }
  return picks
}
