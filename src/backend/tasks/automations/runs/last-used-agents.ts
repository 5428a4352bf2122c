import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import {
  normalizePresetOptions,
  type LaunchOptions,
  type OptionValues,
} from '#common/agents/selection/launch-options.ts'
import type { StartingAgentDefaults } from '#common/agents/selection/resolve-selection.ts'
import { isRight } from './run-rights.ts'

type SessionFacts = Pick<AppDatabase, 'findLatestSession' | 'getSessionStarter' | 'listAutomationRunTasks'>

/**
 * The agents with which the person last started sessions of their own. Chats with the assistant, and sessions that
 * agents, automations and other programs started, don't count.
 */
export function readLastUsedAgents(db: SessionFacts, agents: readonly AgentAdapter[]): StartingAgentDefaults {
  const tasksOfAutomations = new Set<string | null>(db.listAutomationRunTasks().map(({ taskId }) => taskId))
  const used = agents
    .flatMap(
      (agent) =>
        db.findLatestSession(
          agent.id,
          ({ id, scope, origin, taskId }) =>
            scope !== 'panel' &&
            origin !== 'external' &&
            origin !== 'import' &&
            !tasksOfAutomations.has(taskId) &&
            !db.getSessionStarter(id),
        ) ?? [],
    )
    .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt))
  return {
    adapterId: used.at(-1)?.adapterId ?? null,
    defaultPresetId: null,
    optionsByAgent: Object.fromEntries(
      used.map(({ adapterId, overrides }) => [adapterId, normalizePresetOptions(overrides)]),
    ),
    accountByAgent: Object.fromEntries(used.map(({ adapterId, accountId }) => [adapterId, accountId])),
  }
}

/**
 * Removes options that say what an agent may do. What the person allowed in a conversation must not hold where nobody
 * watches.
 */
export function withoutRights(
  { optionsByAgent, ...defaults }: StartingAgentDefaults,
  agents: readonly AgentAdapter[],
): StartingAgentDefaults {
  const restricted = agents.flatMap((adapter) => {
    const options = optionsByAgent[adapter.id]
    return options ? [[adapter.id, restrictOptions(adapter, options)] as const] : []
  })
  return { ...defaults, defaultPresetId: null, optionsByAgent: Object.fromEntries(restricted) }
}

function restrictOptions(
  adapter: AgentAdapter,
  { modelId, configOverrides, launchConfigOverrides }: LaunchOptions,
): LaunchOptions {
  const keepOthers = (values: OptionValues): OptionValues =>
    Object.fromEntries(Object.entries(values).filter(([id]) => !isRight(adapter, id)))
  return {
    modelId,
    modeId: null,
    configOverrides: keepOthers(configOverrides),
    launchConfigOverrides: keepOthers(launchConfigOverrides),
  }
}
