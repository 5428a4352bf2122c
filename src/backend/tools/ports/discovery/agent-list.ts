/*
 * Lists the agents that a session can start, with their presets and accounts. agentList narrows
 * the adapters to the startable ones and builds the rows side by side. Every row gets its
 * accounts, while the strategies, modes and models are looked up only when the call names an
 * agent. Usage is read only on request. Fields with nothing to tell are mostly left undefined.
 */
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { offeredStrategies } from '#backend/agents/adapters/strategies.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { launchCandidates, levelsOf } from '#backend/agents/launch/caps/levels.ts'
import { findEffortOption } from '#backend/agents/launch/caps/target-effort.ts'
import { defaultOptionsOf, modelIdsOf, valuesOf } from '#common/agents/selection/config-options.ts'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import type { UsageService } from '#backend/agents/launch/usage/usage-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { badArgument } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { accountUsageStatus } from './usage-status.ts'

interface DiscoveryServices {
  db: AppDatabase
  launching: Pick<AgentLaunching, 'accounts' | 'capabilities' | 'getAdapterMap' | 'installs'>
  usage: Pick<UsageService, 'readUsageForComparison'>
  agentAccounts: { list: { listKnown: (adapterId: string) => ListedAgentAccount[] } }
}

/**
 * The agents that the caller may start. When the call names one, it comes with everything that `session_start` can
 * choose of it.
 */
export async function agentList(
  services: DiscoveryServices,
  callerSessionId: string,
  { agentId, includeUsage = false }: { agentId?: string; includeUsage?: boolean },
): Promise<{ rows: object[] }> {
  const { db, launching } = services
  const adapters = launching.getAdapterMap()
  // An agent that isn't installed still passes while isSought is set. The check against the
  // adapter map is what allows the lookup without a guard further down.
  const usable = (await launching.installs.listAdapters()).filter(
    ({ id, enabled, installed, isSought }) => enabled && (installed || isSought) && adapters.has(id),
  )
  const listed = usable.filter(({ id }) => agentId === undefined || id === agentId)
  // The refusal names the usable agents, since `listed` is empty at this point.
  if (agentId !== undefined && listed.length === 0) {
    throw badArgument(
      `No agent "${agentId}" can be started. Pass one of these in agentId: ${usable.map(({ id }) => id).join(', ')}.`,
    )
  }
  const ownAgentId = db.getSessionMetadata(callerSessionId)?.adapterId
  const presets = parseAgentPresets(db.getSettingParsed(agentPresetsKey))

  // The rows are promises here. Promise.all keeps their order, and one that fails makes the whole
  // call fail.
  const rows = listed.map(async (entry) => {
    const { id, name } = entry
    const ownPresets = presets.filter(({ adapterId }) => adapterId === id).map((preset) => preset.name)
    return {
      id,
      name,
      relation: id === ownAgentId ? 'your-agent' : undefined,
      presets: ownPresets.length > 0 ? ownPresets : undefined,
      ...(await describeAccounts(services, entry, includeUsage)),
      ...(agentId !== undefined && (await describeChoices(services, adapters.get(id)!))),
    }
  })
  return { rows: await Promise.all(rows) }
}

async function describeAccounts(
  { agentAccounts, usage }: DiscoveryServices,
  { id: adapterId, supportsMultiAccount }: AgentListEntry,
  includeUsage: boolean,
) {
  // A null accountId stands for the account of the agent's own command line, as the `isCli` case
  // below shows.
  async function usageOf(accountId: string | null) {
    if (!includeUsage) return undefined
    const reading = await usage.readUsageForComparison({ adapterId, accountId })
    return accountUsageStatus(reading.usage, Date.now(), reading.checksOn)
  }
  const known = supportsMultiAccount ? agentAccounts.list.listKnown(adapterId) : []
  // Without separate accounts the usage sits on the agent's own row; otherwise each account
  // carries its own.
  if (known.length === 0) return { usage: await usageOf(null) }
  // A refused account is reported as signed out, and false becomes undefined, so the flag shows
  // only when it holds. An account without a label gets the name "Default" only if it is the
  // command line's.
  const accounts = known.map(async ({ id, isCli, label, signedOut, refused }) => ({
    id: typedId('account', id),
    name: label || (isCli ? 'Default' : undefined),
    signedOut: signedOut || refused || undefined,
    usage: await usageOf(isCli ? null : id),
  }))
  return { accounts: await Promise.all(accounts) }
}

/**
 * Describes the account that effectiveAccount gives when none is asked for, so models and defaults
 * can differ for another account.
 */
async function describeChoices({ db, launching }: DiscoveryServices, adapter: AgentAdapter) {
  const accountId = launching.accounts.effectiveAccount(adapter.id, null)
  const catalog = (await launching.capabilities.settledAdapterCapabilitiesForAccount(adapter.id, accountId))?.view
  const strategies = offeredStrategies(adapter)
  // Prefers 'acp' just as chooseAgent does, so the modes listed are those of a start that leaves
  // the strategy out.
  const modes = launchCandidates(levelsOf(adapter, strategies.includes('acp') ? 'acp' : 'terminal')).map(
    ({ named }) => named,
  )
  // Efforts belong to a model, so they are looked up for each one.
  const effortsOf = (modelId: string) =>
    valuesOf(catalog && findEffortOption(catalog, modelId)).map(({ value }) => value)
  // Without a catalogue there are no ids to go through, and `models` ends up undefined instead of
  // an empty list.
  const models = modelIdsOf((catalog && defaultOptionsOf(catalog)) ?? []).map((id) => {
    const efforts = effortsOf(id)
    return { id, efforts: efforts.length > 0 ? efforts : undefined }
  })
  // The stored default is read without a repository and goes before the catalogue's, so a start in
  // a given repository can still get another model.
  return {
    strategies,
    modes: modes.length > 0 ? modes : undefined,
    defaultModelId: db.getAgentDefaults(adapter.id, accountId, null)?.defaultModelId ?? catalog?.defaultModelId,
    models: models.length > 0 ? models : undefined,
  }
}
