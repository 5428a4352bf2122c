import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { toSelectionOverrides, type AgentPreset, type LaunchOptions } from '#common/agents/selection/launch-options.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { LaunchOverrides, StartSessionRequest } from '#common/session/start-request.ts'
import { agentPickKey } from './adapter-capabilities.ts'

type OptionValues = NonNullable<LaunchOverrides['configOverrides']>

/** What somebody picked for the sessions that they start. */
export interface SessionLaunchOverrides {
  /** Null: whichever agent is the default. */
  adapterIdOverride: string | null
  accountId: string | null
  modelId: string | null
  modeId: string | null
  configOverrides: OptionValues
  /** They apply when the agent starts, and can't be changed later. */
  launchConfigOverrides: OptionValues
  /** Where the picks came from. */
  presetId: string | null
  /** Something else was picked since. */
  presetEdited?: true
  mcpServers?: NonNullable<LaunchOverrides['mcpServers']>
}

/** What a request to start an agent says of these picks. */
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
  /** By `agentPickKey`: what was last used with an agent and account. */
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

/** Null for what another version wrote, or nobody did: half a choice would start something that nobody chose. */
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
 * What can be used of a choice now. Null when its agent is gone. An account that is gone stays named: the person is asked for
 * another one, and their own login never stands in for it.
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

/** An unchanged preset stands for what it holds now, which may have been saved anew since it was picked. */
export function withPresetAsSaved(
  choice: SessionLaunchOverrides,
  presets: readonly AgentPreset[],
): SessionLaunchOverrides {
  const { accountId, adapterIdOverride, presetEdited, presetId } = choice
  const preset = presets.find(({ adapterId, id }) => id === presetId && adapterId === adapterIdOverride)
  if (!preset || presetEdited) return choice
  return { ...noLaunchOverrides, ...preset.options, adapterIdOverride, accountId, presetId }
}

/** What a session runs with now. */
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
