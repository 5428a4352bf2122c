/*
 * Settles everything about a session that another session starts: agent, strategy, account, model,
 * effort and mode. The order in chooseAgent matters, because each step feeds the next: the preset
 * can supply the agent, the agent and account select the catalogue, and the mode decision needs
 * both the preset's overrides and that catalogue. What the request leaves out comes from the
 * preset, from the starting session or from stored defaults. The results end in one set of launch
 * overrides, in which permission settings come from the mode decision and not from the preset.
 * Each refusal is thrown before a result is returned, so a caller gets a full choice or none.
 */
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { effectiveStrategy, offeredStrategies } from '#backend/agents/adapters/strategies.ts'
import { grantingOptions, levelOfMode, levelsOf } from '#backend/agents/launch/caps/levels.ts'
import { describeStarterSession } from '#backend/agents/launch/caps/starter.ts'
import { resolveTargetMode } from '#backend/agents/launch/caps/target-mode.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { toSelectionOverrides } from '#common/agents/selection/launch-options.ts'
import { terminalCarriedOverrides } from '#backend/agents/launch/selection/terminal-overrides.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { badArgument, unknownId } from '#backend/tools/server/refusals.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import type { CreationParts } from './creation-parts.ts'
import { pickSessionModel, type ModelPickRequest } from './model-pick.ts'

/** The choice of an agent. What is left out is taken from the starting session, when the agent is the same. */
export interface AgentRequest {
  agentId?: string
  accountId?: string
  strategy?: SessionStrategy
  /** The preset's id or its name. */
  preset?: string
  modelId?: string
  effort?: string
  mode?: PermissionLevel
}

/** Chooses the agent, account, model and mode of a session that another one starts. Refusals are `ToolError`s. */
export async function chooseAgent(
  parts: CreationParts,
  caller: SessionMetadata,
  request: AgentRequest,
  repoId: string | null,
) {
  const { db, agent, launching } = parts
  // Looked up before the agent, because the preset can supply the agent's id. With an agentId
  // given, only that agent's presets are searched, so the two can't name different agents.
  const preset = findPreset(parts, request)
  const adapters = parts.getAdapterMap()
  const adapterId = request.agentId ?? preset?.adapterId ?? caller.adapterId
  const target = adapters.get(adapterId)
  if (!target) throw badArgument(`Orvane knows no agent "${adapterId}". Pass an agentId from agent_list.`)
  // Only a strategy that was asked for is checked. The fallback below picks 'acp' only where it is
  // offered, and otherwise leaves the choice to effectiveStrategy.
  if (request.strategy && !offeredStrategies(target).includes(request.strategy)) {
    throw badArgument(`${target.name} cannot run as "${request.strategy}". Leave strategy out.`)
  }
  // A chat where there is one: nobody sits at the terminal to answer its dialogs.
  const strategy = effectiveStrategy(
    target,
    request.strategy ?? (offeredStrategies(target).includes('acp') ? 'acp' : undefined),
  )
  const isSameAgent = adapterId === caller.adapterId
  // An id without a row yields undefined here, which never equals the adapter's id, so an unknown
  // account and one of another agent end in the same refusal.
  if (request.accountId && launching.accounts.row(request.accountId)?.baseAdapterId !== adapterId) {
    throw unknownId('account', request.accountId, 'agent_list')
  }
  // The caller's account belongs to the caller's agent, so for another agent null is passed
  // instead.
  const accountId = launching.accounts.effectiveAccount(
    adapterId,
    request.accountId ?? (isSameAgent ? caller.accountId : null),
  )

  const defaults = db.getAgentDefaults(adapterId, accountId, repoId)
  // A preset whose options yield nothing becomes an empty set of overrides, so it still counts as
  // a preset in the steps below.
  const presetOverrides = preset && foldModeConfigOverride(target, toSelectionOverrides(preset.options) ?? {})
  // A refused model throws inside pickModel, so the pick is an accepted one from here on.
  const { pick, catalog } = await pickModel(parts, accountId, {
    target,
    strategy,
    modelId: request.modelId,
    effort: request.effort,
    preset: preset && { name: preset.name, overrides: presetOverrides! },
    starter: isSameAgent ? caller.overrides : undefined,
    defaultModelId: defaults?.defaultModelId ?? null,
  })

  const callerAdapter = adapters.get(caller.adapterId)
  if (!callerAdapter) throw new ToolError("This session's own agent is no longer set up. Tell the user.")
  // This is the default mode of the session that starts, read for its own agent, account and
  // repository. The defaults above belong to the session to be started.
  const callerDefault =
    db.getAgentDefaults(caller.adapterId, caller.accountId, caller.repoId || null)?.defaultModeId ?? null
  const listed = agent.findSessionRecord(caller.id)
  const { starter } = describeStarterSession(callerAdapter, { stored: caller, listed }, callerDefault)
  // The default mode is the preset's, then the stored one, then the catalogue's current one. With
  // a preset mode "plan" and a stored "ask", "plan" is passed and preferTargetDefault is true;
  // without the preset it is "ask" and false.
  const decision = resolveTargetMode({
    starter,
    target,
    strategy,
    defaultModeId: presetOverrides?.modeId ?? defaults?.defaultModeId ?? catalog?.currentModeId ?? null,
    named: request.mode,
    preferTargetDefault: presetOverrides?.modeId !== undefined,
    active: launching.organisation.activePolicy(),
  })
  if (decision.kind === 'refused') throw new ToolError(decision.message)

  const { modeId, configOption } = decision
  const base = withoutGrants(target, strategy, presetOverrides)
  // Goes into exactly one of the two maps below. With the id "effort" and the value "high", {
  // effort: 'high' } lands in launchConfigOverrides if effortAtLaunch is set, and in
  // configOverrides if not.
  const effort = pick.effortId && pick.effort.value ? { [pick.effortId]: pick.effort.value } : {}
  // The keys after the spread replace the preset's own, even when their value is undefined. The
  // caller's model is a last resort for the same agent without a preset. A mode is dropped when
  // another agent has no known levels. The decision's option is spread last, so it wins over any
  // earlier value with the same id.
  const overrides = compactLaunchOverrides({
    ...base,
    modelId: pick.modelId ?? (isSameAgent && !preset ? caller.overrides?.modelId : undefined),
    modeId: levelsOf(target, strategy) || isSameAgent ? (modeId ?? undefined) : undefined,
    launchConfigOverrides: { ...base.launchConfigOverrides, ...(pick.effortAtLaunch && effort) },
    configOverrides: {
      ...base.configOverrides,
      ...(!pick.effortAtLaunch && effort),
      ...(configOption && { [configOption.id]: configOption.value }),
    },
  })
  // The preset's `applied` holds its overrides before the granting options were taken out, so it
  // can show more than `overrides` does.
  return {
    target,
    accountId,
    strategy,
    overrides: strategy === 'terminal' ? terminalCarriedOverrides(target, overrides) : overrides,
    preset: preset && { id: preset.id, applied: presetOverrides! },
    decision,
    modeName: catalog?.availableModes.find(({ id }) => id === modeId)?.name,
    isModeUnknown: !levelsOf(target, strategy),
    starterLevel: levelOfMode(levelsOf(callerAdapter, starter.strategy), starter.modeId),
    effortDefaulted: pick.effort.effortDefaulted,
  }
}

/**
 * Tries ids across the whole list before names, so a preset named like another one's id can't hide
 * it. Ids must match exactly, names in any case, and among equal names the first in the list wins.
 */
function findPreset({ listPresets }: CreationParts, { preset: asked, agentId }: AgentRequest) {
  if (!asked) return undefined
  const presets = listPresets().filter(({ adapterId }) => !agentId || adapterId === agentId)
  const found =
    presets.find(({ id }) => id === asked) ?? presets.find(({ name }) => name.toLowerCase() === asked.toLowerCase())
  if (found) return found
  throw badArgument(
    `There is no preset "${asked}"${agentId ? ` for ${agentId}` : ''}. Pass one from agent_list, or leave it out.`,
  )
}

/**
 * A preset's settings without those that grant permissions. Permissions come from the decision on the mode alone, or a
 * preset would be the way around it.
 */
function withoutGrants(
  target: AgentAdapter,
  strategy: SessionStrategy,
  overrides: LaunchOverrides = {},
): LaunchOverrides {
  // With "sandbox" as a granting option, { sandbox: 'off', effort: 'high' } becomes { effort:
  // 'high' }. A modeId stays in the result, and chooseAgent must overwrite it with the decided
  // one.
  const granting = new Set(grantingOptions(levelsOf(target, strategy)).map(({ id }) => id))
  const keep = (values: LaunchOverrides['configOverrides'] = {}) =>
    Object.fromEntries(Object.entries(values).filter(([id]) => !granting.has(id)))
  return {
    ...overrides,
    configOverrides: keep(overrides.configOverrides),
    launchConfigOverrides: keep(overrides.launchConfigOverrides),
  }
}

/** Chooses the model. Before a refusal the catalogue is read once more, since a model may have come since. */
async function pickModel(
  { launching: { capabilities } }: CreationParts,
  accountId: string | null,
  request: ModelPickRequest,
) {
  async function attempt(recheck: boolean) {
    const known = await capabilities.settledAdapterCapabilitiesForAccount(request.target.id, accountId, { recheck })
    return { catalog: known?.view, pick: pickSessionModel(request, known?.view, known?.isFallback ?? false) }
  }
  const first = await attempt(false)
  // Only a refusal marked as verifiable is worth a second reading, and a second refusal is final.
  // Pick and catalogue are taken from the same attempt, so the mode is later resolved against the
  // catalogue that the model was checked with.
  const { pick, catalog } = first.pick.kind === 'refused' && first.pick.verifiable ? await attempt(true) : first
  if (pick.kind === 'refused') throw badArgument(pick.message)
  return { pick, catalog }
}
