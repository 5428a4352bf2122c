/*
 * Settles which agent, account and options an item action starts with, or why it gets none. The
 * agent list and the settings are read first; the action's own configuration is then resolved
 * against the agents that can be started, with defaults from the settings or, failing that, from
 * the stored launch choice. A resolved agent is finally compared with the organisation's limits.
 * The verdict travels in the pick as `blockedByOrg`, so a caller has to look at it before
 * launching.
 */
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import {
  agentPresetsKey,
  normalizePresetOptions,
  parseAgentPresets,
  toSelectionOverrides,
} from '#common/agents/selection/launch-options.ts'
import { resolveAgentSelection, type StartingAgentDefaults } from '#common/agents/selection/resolve-selection.ts'
import { defaultAgentKeys, parseDefaultAgent } from '#common/agents/selection/starting-agent.ts'
import { settings } from '#contract/settings/values.ts'
import { catalogForAccount } from '#common/agents/catalog-for-account.ts'
import type { QueryClient } from '@tanstack/react-query'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import {
  findSettingText,
  parseSettingText,
  settingsQuery,
  type StoredSetting,
} from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { adapterCapabilitiesQuery } from '#ui/work/agents/adapter-capabilities.ts'
import type { StoredLaunchChoice } from '#ui/work/agents/launch-choice.ts'
import { readStoredLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { orgCapViolation } from '#ui/work/agents/organisation.ts'
import type { ItemAction, ItemAgentPick } from '#ui/work/items/item-action.ts'

/**
 * The agents, accounts and models that were last used in this window are what an action inherits. What an agent was
 * allowed to do in a conversation must not hold for the words of an issue that nobody has read yet.
 */
function inheritedDefaults(choice: StoredLaunchChoice | null): StartingAgentDefaults {
  const used = Object.values(choice?.byAgent ?? {}).filter(({ adapterIdOverride }) => adapterIdOverride !== null)
  // The current choice comes last because `Object.fromEntries` lets the later of two equal keys
  // win: with model `a` under `byAgent` and model `b` in the choice for the same agent, `b` is
  // inherited.
  const latest = choice ? [...used, choice] : used
  return {
    adapterId: choice?.adapterIdOverride ?? null,
    defaultPresetId: null,
    optionsByAgent: Object.fromEntries(
      latest.map(({ adapterIdOverride, modelId }) => [adapterIdOverride, normalizePresetOptions({ modelId })]),
    ),
    accountByAgent: Object.fromEntries(
      latest.map(({ adapterIdOverride, accountId }) => [adapterIdOverride, accountId]),
    ),
  }
}

/** For whoever wants tasks to start with one agent, whatever was used last. */
function readDefaultAgent(stored: readonly StoredSetting[]): StartingAgentDefaults | undefined {
  const read = (key: string) => parseSettingText(key, findSettingText(stored, key))
  // Undefined for any other value of the setting, which sends the caller on to the inherited
  // defaults.
  return read(settings['tasks.starting-agent'].key) === 'default'
    ? parseDefaultAgent(read(defaultAgentKeys.tasks))
    : undefined
}

/** `unavailable`: the agent that was chosen can't be had, and no other takes its place. */
export type ResolvedActionAgent =
  | ({ is: 'agent' } & ItemAgentPick)
  | { is: 'unavailable'; adapterId: string | null; name: string | undefined }
  | { is: 'none' }

/** The agent that an action pins, else the one that its person would start with. */
export async function resolveActionAgent(
  action: Pick<ItemAction, 'agentConfig'>,
  client: Pick<BackendClient, 'agent' | 'app'>,
  queryClient: QueryClient,
): Promise<ResolvedActionAgent> {
  const [agents, storedSettings] = await Promise.all([
    queryClient.ensureQueryData(agentsQuery(client)),
    queryClient.ensureQueryData(settingsQuery(client)),
  ])
  // The order of the list matters: the first agent left here becomes `firstChoice`, and with none
  // left that is null.
  const startable = agents.filter((agent) => agent.enabled && isStartable(agent))
  const resolved = resolveAgentSelection(parseAgentSelection(action.agentConfig), {
    defaults: readDefaultAgent(storedSettings) ?? inheritedDefaults(readStoredLaunchChoice()),
    available: startable.map(({ id }) => id),
    firstChoice: startable[0]?.id ?? null,
    presets: parseAgentPresets(parseSettingText(agentPresetsKey, findSettingText(storedSettings, agentPresetsKey))),
  })
  if (resolved.is === 'none') return resolved
  if (resolved.is === 'unavailable') {
    // Looked up among all agents, not just the startable ones, so that a disabled agent can still
    // be named to the person.
    return { ...resolved, name: agents.find(({ id }) => id === resolved.adapterId)?.name }
  }
  const { accountId, adapterId, options, presetId } = resolved
  const overrides = toSelectionOverrides(options)
  // A failed read becomes null instead of rejecting. The agent is still returned, but without
  // `blockedByOrg`, as there is no catalog to compare with.
  const record = await queryClient
    .fetchQuery(adapterCapabilitiesQuery(client, queryClient, adapterId))
    .catch(() => null)
  const catalog = record ? catalogForAccount(record, accountId) : undefined
  const blockedByOrg = catalog && orgCapViolation(translate, catalog, overrides ? { overrides } : {})
  // Optional fields are spread in only when they have a value, so absent keys stay absent. A
  // preset without overrides is recorded with an empty `applied`.
  return {
    is: 'agent',
    adapterId,
    accountId,
    ...(overrides && { overrides }),
    ...(presetId && { preset: { id: presetId, applied: overrides ?? {} } }),
    ...(blockedByOrg && { blockedByOrg }),
  }
}
