import { useQuery, useQueryClient, type UseQueryResult } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { TaskCreatorAgent } from '#common/tasks/launch.ts'
import type { LaunchAgentSettingsProps } from '#ui/agents/settings/launch-agent-settings.tsx'
import { isStartable, useEnabledAgents } from '#ui/agents/startable-agents.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { settingsQuery, useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { adapterAuthStatusQuery } from '#ui/work/agents/adapter-queries.ts'
import {
  noLaunchOverrides,
  overridesFromSelection,
  restoreLaunchOverrides,
  withPresetAsSaved,
  type SessionLaunchOverrides,
} from '#ui/work/agents/launch-choice.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useStoredLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import {
  launcherSurface,
  useDefaultAgentFor,
  useStartingAgentFor,
  type StartingSurface,
} from '#ui/session/workspace/launch/starting-agent.ts'
import { useTaskCreatorAgent } from '#ui/work/tasks/tasks.ts'
import {
  launchAgentRestoreDecision,
  launchChoiceOverrides,
  LaunchAgentRestorer,
  type LaunchChoice,
} from './launch-agent-restore.ts'

/** What a composer's draft holds of its agent. */
export interface DraftAgent {
  agent?: SessionLaunchOverrides | undefined
  agentChosen?: true | undefined
  strategy?: SessionStrategy | undefined
}

interface ComposerAgentOptions {
  draft: DraftAgent
  onChange: (draft: DraftAgent) => void
  /** The task that gets the session; absent for a new task. */
  taskId?: string | undefined
  worktreePath?: string | undefined
  repoId?: string | undefined
  /** Where the session is started, when that is not a task. */
  surface?: StartingSurface
}

const stateOf = ({ status }: Pick<UseQueryResult, 'status'>) => status

/** The person wrote there last. */
const newestSession = (sessions: readonly SessionRecord[]): SessionRecord | undefined =>
  sessions.reduce<SessionRecord | undefined>(
    (newest, session) => (session.createdAt > (newest?.createdAt ?? '') ? session : newest),
    undefined,
  )

/** The agent of a composer: that of its draft, or the one that the person would pick anyway. */
export function useComposerAgent({
  draft,
  onChange,
  taskId,
  worktreePath,
  repoId,
  surface = launcherSurface,
}: ComposerAgentOptions) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const settings = useQuery(settingsQuery(client))
  const [startingAgent] = useStartingAgentFor(surface)
  const { agent: defaultAgent } = useDefaultAgentFor(surface)
  const { value: presets } = useAppSetting(agentPresetsKey)
  const latest = useAgentSessions(newestSession)
  const creator = useTaskCreatorAgent(taskId)
  const agents = useEnabledAgents()
  const stored = useStoredLaunchChoice()
  const { strategyOf } = useAgentAccounts()
  const [restorer] = useState(
    () => new LaunchAgentRestorer({ decided: draft.agentChosen === true, chosen: draft.agentChosen === true }),
  )

  const decision = launchAgentRestoreDecision({
    settings: stateOf(settings),
    startingAgent,
    hasDraftAgent: draft.agent !== undefined,
    sessions: stateOf(latest),
    creator: taskId === undefined ? undefined : stateOf(creator),
    agents: stateOf(agents),
    agentCount: agents.data?.length ?? 0,
  })
  /** As far as the page has asked. An agent of the person's own says itself when it wants a sign-in. */
  const isSignedOut = (id: string) =>
    !id.startsWith('custom:') &&
    queryClient.getQueryData(adapterAuthStatusQuery(client, id, null).queryKey)?.authenticated === false
  const startable = (agents.data ?? []).filter(isStartable)
  const first = startable.find(({ id, installed }) => installed && !isSignedOut(id)) ?? startable[0]

  function usable(choice: SessionLaunchOverrides | null): SessionLaunchOverrides | null {
    const restored = restoreLaunchOverrides(choice, agents.data ?? [])
    return restored && withPresetAsSaved(restored, parseAgentPresets(presets))
  }
  function findRemembered(): SessionLaunchOverrides | null {
    const ofCreator = creator.data && launchChoiceOverrides(toChoice(creator.data))
    if (startingAgent !== 'last-used') return usable(ofCreator ?? null)
    const ofLatest = latest.data && overridesFromSelection({ ...latest.data, overrides: undefined }, stored)
    return usable(stored) ?? usable(ofLatest ?? null) ?? usable(ofCreator ?? null)
  }
  const isDefault = startingAgent === 'default' && defaultAgent !== null
  const findDefault = () => (isDefault ? usable(defaultAgent) : null)

  const begin = useEffectEvent(() => {
    const remembered = decision === 'apply' ? findRemembered() : null
    const value = remembered ?? findDefault() ?? (first && { ...noLaunchOverrides, adapterIdOverride: first.id })
    const agent = value && restorer.apply(value)
    if (agent) onChange({ ...draft, agent })
  })
  // An agent that was just installed or added is there at once.
  const isWanted = draft.agent === undefined && decision !== 'wait'
  useEffect(() => {
    if (isWanted) begin()
  }, [isWanted, first?.id])

  // A new draft begins with the agent of the one before, and the default can change while it is open.
  const followDefault = useEffectEvent(() => {
    const agent = findDefault()
    if (agent) onChange({ ...draft, agent })
  })
  const followed = isDefault && !draft.agentChosen && agents.isSuccess && JSON.stringify(defaultAgent)
  useEffect(() => {
    if (followed) followDefault()
  }, [followed])

  const { agent, strategy } = draft
  useEffect(() => {
    if (agent) restorer.track(agent)
  }, [agent, restorer])

  const picker: LaunchAgentSettingsProps = {
    value: agent ?? noLaunchOverrides,
    strategy,
    worktreePath,
    repoId: repoId || null,
    onChange(next, picked) {
      restorer.markUserPick()
      const { strategy: before, ...others } = draft
      // Another agent may not know that way to run.
      const kept = picked === 'option' && before && { strategy: before }
      onChange({ ...others, agent: next, agentChosen: true, ...kept })
    },
    onCorrect(next) {
      const corrected = restorer.restore(next)
      if (corrected) onChange({ ...draft, agent: corrected })
    },
    onStrategyChange(next) {
      restorer.markStrategyPick()
      onChange({ ...draft, strategy: next })
    },
  }
  const chosen = agents.data?.find(({ id }) => id === agent?.adapterIdOverride)
  /** False while an agent may still be found for the draft. */
  const isSettled = agents.isError || (agents.isSuccess && (agent !== undefined || (decision !== 'wait' && !first)))
  return {
    picker,
    agent: chosen,
    agents: agents.data,
    error: agents.error,
    isSettled,
    /** The chosen agent isn't on this machine, or none at all. */
    isAgentMissing: chosen ? !isStartable(chosen) : isSettled && agents.isSuccess && !first,
    /** In a terminal, an agent can start with nothing to do yet. */
    runsInTerminal: (strategy ?? strategyOf(agent?.adapterIdOverride ?? '')) === 'terminal',
    /** What a session is to start with now. */
    readSelection: () => restorer.userSelection(agent ?? noLaunchOverrides),
  }
}

const toChoice = ({ adapterId, accountId, modelId, modeId, ...options }: TaskCreatorAgent): LaunchChoice => ({
  adapterId,
  accountId,
  overrides: { ...(modelId && { modelId }), ...(modeId && { modeId }), ...options },
})
