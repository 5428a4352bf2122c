import type { QueryClient } from '@tanstack/react-query'
import { defaultAgentKeys } from '#common/agents/selection/starting-agent.ts'
import { startingAgents } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import {
  findSettingText,
  parseSettingText,
  useAppSetting,
  useChoiceSetting,
  useSetSetting,
  type StoredSetting,
} from '#ui/foundation/settings/app-settings.ts'
import { parseLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'

export type StartingAgent = (typeof startingAgents)[number]

/** A view that starts sessions, with the settings for its preselected agent. */
export interface StartingSurface {
  startingAgentKey: string
  /** The setting with the agent for which the choice `default` stands. */
  defaultAgentKey: string
}

export const launcherSurface: StartingSurface = {
  startingAgentKey: settings['tasks.starting-agent'].key,
  defaultAgentKey: defaultAgentKeys.tasks,
}
export const askPanelSurface: StartingSurface = {
  startingAgentKey: settings['agents.ask-orvane-starting-agent'].key,
  defaultAgentKey: defaultAgentKeys.askOrvane,
}

const fallback: StartingAgent = 'last-used'
const toStartingAgent = (value: unknown) => startingAgents.find((choice) => choice === value) ?? fallback

export const useStartingAgentFor = ({ startingAgentKey }: StartingSurface) =>
  useChoiceSetting(startingAgentKey, startingAgents, fallback)

/** Null while the person hasn't chosen a default agent. */
export function useDefaultAgentFor({ defaultAgentKey: key }: StartingSurface) {
  const { loaded, value } = useAppSetting(key)
  const { mutate } = useSetSetting()
  return {
    loaded,
    agent: parseLaunchOverrides(value),
    choose: (agent: SessionLaunchOverrides) => mutate({ key, value: JSON.stringify(agent) }),
  }
}

export const useLauncherStartingAgent = () => useStartingAgentFor(launcherSurface)

/** The preselected agent, as far as the page has read its settings. */
export function startingAgentValueFor({ startingAgentKey }: StartingSurface, queryClient: QueryClient): StartingAgent {
  const stored = queryClient.getQueryData<StoredSetting[]>(queryKeys.settings()) ?? []
  return toStartingAgent(parseSettingText(startingAgentKey, findSettingText(stored, startingAgentKey)))
}
