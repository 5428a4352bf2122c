import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { toSelectionOverrides, type AgentPreset, type LaunchOptions } from '#common/agents/selection/launch-options.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { LaunchOverrides, StartSessionRequest } from '#common/session/start-request.ts'
import { agentPickKey } from './adapter-capabilities.ts'

type OptionValues = NonNullable<LaunchOverrides['configOverrides']>

/** The agent, account and options that a person picked for new sessions. */
export interface SessionLaunchOverrides {
  /** Null for the default agent. */
  adapterIdOverride: string | null
  accountId: string | null
  modelId: string | null
  modeId: string | null
  configOverrides: OptionValues
  /** Options that count only when the agent starts. */
  launchConfigOverrides: OptionValues
  /** The preset that the picks came from. */
  presetId: string | null
  /** Set when something was changed after the preset was applied. */
  presetEdited?: true
  mcpServers?: NonNullable<LaunchOverrides['mcpServers']>
}

/** Writes the picks as a request to start a session carries them. */
export function startOptionsOf(
  picks: LaunchOptions & Pick<SessionLaunchOverrides, 'presetId' | 'presetEdited'>,
): Pick<StartSessionRequest, 'overrides' | 'preset'> {
  const { presetId, presetEdited } = picks
  const overrides = toSelectionOverrides(picks)
  return {
    ...(overrides && { overrides }),
    ...(presetId && { preset: { id: presetId, applied: overrides ?? {}, ...(presetEdited && { edited: true }) } }),
  }
}

export interface StoredLaunchChoice extends SessionLaunchOverrides {
  /** The last picks for each agent and account, by `agentPickKey`. */
  byAgent: Readonly<Record<string, SessionLaunchOverrides>>
}

export const noLaunchOverrides: SessionLaunchOverrides = {
  adapterIdOverride: null,
  accountId: null,
  modelId: null,
  modeId: null,
  configOverrides: {},
  launchConfigOverrides: {},
  presetId: null,
}

function parseOptions(value: unknown): OptionValues | null {
  if (!isRecord(value)) return null
  const isWhole = Object.values(value).every((option) => typeof option === 'string' || typeof option === 'boolean')
  return isWhole ? ({ ...value } as OptionValues) : null
}

/** Parses a stored choice; null when it isn't whole, because half a choice would start something that nobody chose. */
export function parseLaunchOverrides(value: unknown): SessionLaunchOverrides | null {
  if (!isRecord(value)) return null
  const { adapterIdOverride, accountId, modelId, modeId, presetId, presetEdited } = value
  const configOverrides = parseOptions(value.configOverrides)
  const launchConfigOverrides = parseOptions(value.launchConfigOverrides)
  if (!isTextOrNull(adapterIdOverride) || !isTextOrNull(accountId) || !isTextOrNull(modelId) || !isTextOrNull(modeId)) {
    return null
  }
  if (!configOverrides || !launchConfigOverrides) return null
  const mcpServers = Object.fromEntries(
    Object.entries(recordOf(value.mcpServers) ?? {}).filter(([, isOn]) => typeof isOn === 'boolean'),
  ) as Record<string, boolean>
  return {
    adapterIdOverride,
    accountId,
    modelId,
    modeId,
    configOverrides,
    launchConfigOverrides,
    presetId: typeof presetId === 'string' ? presetId : null,
    ...(presetEdited === true && { presetEdited }),
    ...(Object.keys(mcpServers).length > 0 && { mcpServers }),
  }
}

export function parseStoredLaunchChoice(value: unknown): StoredLaunchChoice | null {
  if (!isRecord(value)) return null
  const adapterIdOverride = textOf(value.adapterIdOverride) ?? null
  const accountId = textOf(value.accountId) ?? null
  const choice = parseLaunchOverrides({ ...value, adapterIdOverride, accountId })
  if (!choice) return null
  const byAgent = Object.fromEntries(
    Object.entries(recordOf(value.byAgent) ?? {}).flatMap(([key, stored]) => {
      const parsed = parseLaunchOverrides(stored)
      return parsed ? [[key, parsed]] : []
    }),
  )
  const key = adapterIdOverride && agentPickKey({ adapterId: adapterIdOverride, accountId })
  return { ...choice, byAgent: key && !byAgent[key] ? { ...byAgent, [key]: choice } : byAgent }
}

/**
 * Drops from a choice what isn't there any more. Null when its agent is gone. An account that is gone stays in the
 * choice: the person is asked for another one, and the agent's own login never takes its place.
 */
export function restoreLaunchOverrides(
  stored: SessionLaunchOverrides | null | undefined,
  agents: readonly Pick<AgentListEntry, 'id'>[],
): SessionLaunchOverrides | null {
  if (!stored?.adapterIdOverride || !agents.some(({ id }) => id === stored.adapterIdOverride)) return null
  const { adapterIdOverride, accountId, presetId, presetEdited, modelId, modeId } = stored
  const { configOverrides, launchConfigOverrides, mcpServers } = stored
  return {
    adapterIdOverride,
    accountId,
    modelId,
    modeId,
    configOverrides,
    launchConfigOverrides,
    presetId,
    ...(presetEdited && { presetEdited }),
    ...(mcpServers && { mcpServers }),
  }
}

/** Replaces the picks of an unedited preset by what the preset holds now: it may have been saved again since. */
export function withPresetAsSaved(
  choice: SessionLaunchOverrides,
  presets: readonly AgentPreset[],
): SessionLaunchOverrides {
  const { accountId, adapterIdOverride, presetEdited, presetId } = choice
  const preset = presets.find(({ adapterId, id }) => id === presetId && adapterId === adapterIdOverride)
  if (!preset || presetEdited) return choice
  return { ...noLaunchOverrides, ...preset.options, adapterIdOverride, accountId, presetId }
}

/** The agent and options of a running session. */
interface SessionSelection {
  adapterId: string
  accountId?: string | null
  overrides?: LaunchOverrides
  preset?: { id: string; edited?: boolean }
}

/** The picks with which another session would run like this one. */
export function overridesFromSelection(
  { adapterId, accountId = null, overrides, preset }: SessionSelection,
  choice: StoredLaunchChoice | null,
): SessionLaunchOverrides {
  const agent = { adapterIdOverride: adapterId, accountId }
  if (!overrides) {
    return { ...(choice?.byAgent[agentPickKey({ adapterId, accountId })] ?? noLaunchOverrides), ...agent }
  }
  const { modelId = null, modeId = null, configOverrides = {}, launchConfigOverrides = {}, mcpServers = {} } = overrides
  return {
    ...agent,
    modelId,
    modeId,
    configOverrides,
    launchConfigOverrides,
    presetId: preset?.id ?? null,
    ...(preset?.edited && { presetEdited: true }),
    ...(Object.keys(mcpServers).length > 0 && { mcpServers }),
  }
}
