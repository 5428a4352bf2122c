import type { QueryClient } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { AgentPreset, LaunchOptions } from '#common/agents/selection/launch-options.ts'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { launcherSurface, startingAgentValueFor, type StartingAgent } from '../workspace/launch/starting-agent.ts'

/** For launchers that offer agents and presets in one list. */

/** An agent or one of its presets, picked from that list. */
export interface LaunchPick {
  adapterId: string
  accountId: string | null
  presetId?: string
  options?: Partial<LaunchOptions>
}

interface LaunchPickSource {
  agents: readonly Pick<AgentListEntry, 'id' | 'enabled'>[]
  presets: readonly AgentPreset[]
  /** The options with which an agent's sessions start by default. */
  defaultOptions: (adapterId: string) => LaunchOptions
}

/**
 * Undefined when the agent is gone or switched off. An account that is gone stays in the pick, and the start is
 * refused.
 */
export function resolveAgentPick(
  { adapterId, accountId, options }: LaunchPick,
  { agents }: Pick<LaunchPickSource, 'agents'>,
) {
  if (!agents.some(({ id, enabled }) => id === adapterId && enabled)) return undefined
  return { adapterId, accountId, options }
}

/** The launch overrides for a pick. */
export function launchSeedFromPick(pick: LaunchPick, source: LaunchPickSource): SessionLaunchOverrides | undefined {
  const resolved = resolveAgentPick(pick, source)
  if (!resolved) return undefined
  const { adapterId, accountId } = resolved
  const agent = { adapterIdOverride: adapterId, accountId }
  if (pick.presetId === undefined) return { ...noLaunchOverrides, ...copyOptions(resolved.options), ...agent }
  const preset = source.presets.find((known) => known.id === pick.presetId && known.adapterId === adapterId)
  const options = copyOptions(preset?.options ?? source.defaultOptions(adapterId))
  return { ...noLaunchOverrides, ...options, ...agent, presetId: preset?.id ?? null }
}

const copyOptions = ({
  modelId = null,
  modeId = null,
  configOverrides,
  launchConfigOverrides,
}: Partial<LaunchOptions> = {}) => ({
  modelId,
  modeId,
  configOverrides: { ...configOverrides },
  launchConfigOverrides: { ...launchConfigOverrides },
})

/** The agent that is preselected in the launcher, as far as the page has read its settings. */
export const readLauncherStartingAgent = (queryClient: QueryClient): StartingAgent =>
  startingAgentValueFor(launcherSurface, queryClient)
