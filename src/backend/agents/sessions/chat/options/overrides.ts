/*
 * Brings a launch's model, mode and option values to the agent, checking them against what the
 * session says the agent offers. The model is filtered and sent first; the mode and the options
 * are filtered only then, against the lists as the model left them. A value that isn't offered is
 * dropped with a warning, and one that the agent refuses is reported to the user, and the launch
 * goes on. An AdapterLaunchError ends it in two cases: a picked model is missing from an agent
 * that requires its own catalog, or a restricting mode can't be had.
 */
import { AdapterLaunchError } from '#backend/agents/launch/launch-errors.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { isRestrictingMode } from '#backend/agents/launch/mode-levels.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { artifactsOptionId } from '../agent/capabilities-snapshot.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { applyMode } from './apply-mode.ts'
import {
  findModelOption,
  findModeOption,
  findOption,
  nameOfValue,
  valuesOf,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import { lowerPermissionOptionsToOrgCap, lowerRunningModeToOrgCap, modeName } from './organisation-cap.ts'
import { applyConfigOption } from './picks.ts'

/**
 * Without `launchPicks`, the overrides themselves count as the user's choices, so an unavailable
 * model among them can end the launch.
 */
export interface ApplyOverridesOptions {
  /** When this happens, for the report that a mode could not be lowered. */
  phase?: string
  /** The user's own choices: only a model among these can make the launch fail. */
  launchPicks?: LaunchOverrides
}

/**
 * Sets what a launch asks for, as far as the agent offers it: the model first, since the options depend on it. Whatever
 * comes of that, the agent is then held to what the organisation allows.
 */
export async function applyOverrides(
  session: ChatSession,
  overrides: LaunchOverrides,
  { phase = 'launch', launchPicks = overrides }: ApplyOverridesOptions = {},
): Promise<void> {
  // Whoever asks what an agent offers wants to know it as it is.
  if (session.ephemeralProbe) return
  const asked = sanitizeModelOverride(
    session,
    foldModeConfigOverride(session.initializedAdapter, overrides),
    launchPicks,
  )
  if (asked.modelId !== undefined) await applyOption(session, session.modelConfigId ?? 'model', asked.modelId)
  // Must come after the model was awaited: the agent's answer may have replaced
  // `session.configOptions`, which this check reads.
  const { modeId, configOverrides = {} } = sanitizePostModelOverrides(session, asked)
  if (modeId !== undefined) await applyModeOverride(session, modeId)
  for (const [optionId, value] of Object.entries(configOverrides)) await applyOption(session, optionId, value)
  // Runs after the mode and the options, since either may have changed the current mode that the
  // cap is measured against.
  await lowerRunningModeToOrgCap(session, phase)
  await lowerPermissionOptionsToOrgCap(session, phase)
}

function sanitizeModelOverride(
  session: ChatSession,
  overrides: LaunchOverrides,
  launchPicks: LaunchOverrides,
): LaunchOverrides {
  const { modelId, ...others } = overrides
  const { initializedAdapter: adapter, adapterName, logger, configOptions } = session
  // A model that the user didn't pick goes through unchecked for an agent with its own catalog.
  // Should the agent refuse it, `applyOption` reports that and the launch continues.
  if (modelId === undefined || (adapter.requiresOwnCatalog && launchPicks.modelId === undefined)) return overrides
  const offered = valuesOf(findModelOption(configOptions))
  // An empty list says nothing about which models exist, so the model is sent and the agent
  // decides.
  if (offered.length === 0 || offered.some(({ value }) => value === modelId)) return overrides
  if (adapter.requiresOwnCatalog) {
    reportRefusedPick(session, 'Model', modelId)
    throw new AdapterLaunchError(
      `${adapterName} model "${modelId}" is unavailable in the agent's current model list. Select an available model or Default.`,
      'launch_refused',
    )
  }
  logger.warn('applyOverrides: dropping unknown model override', { modelId })
  return others
}

function sanitizePostModelOverrides(session: ChatSession, overrides: LaunchOverrides): LaunchOverrides {
  const { availableModes, configOptions, logger } = session
  const { modeId } = overrides
  // Modes can be listed in two places, and being in either one is enough. With both empty nothing
  // counts as unknown, and the mode is sent for the agent to judge.
  const modes = [
    ...availableModes.map(({ id }) => id),
    ...valuesOf(findModeOption(configOptions)).map((mode) => mode.value),
  ]
  const isUnknownMode = modeId !== undefined && modes.length > 0 && !modes.includes(modeId)
  if (isUnknownMode) {
    logger.warn('applyOverrides: dropping unknown mode override', { modeId })
    // An agent that lacks a mode which was to restrict it would run without the restriction.
    refuseUnappliedRestriction(session, modeId)
  }
  // The artifacts switch is taken out because `applyConfigOption` throws for it. Values are
  // converted before they are checked: `true` for a choice of "true" and "false" would otherwise
  // be dropped as not being a string.
  const options = Object.entries(overrides.configOverrides ?? {})
    .filter(([optionId]) => optionId !== artifactsOptionId)
    .map(([optionId, value]) => [optionId, coerceValue(session, optionId, value)] as const)
    .filter(([optionId, value]) => configOverrideApplies(session, optionId, value))
  // The model is left out, as it has already been sent by now.
  const kept = {
    ...(!isUnknownMode && modeId !== undefined && { modeId }),
    configOverrides: Object.fromEntries(options),
  }
  return compactLaunchOverrides(kept) ?? {}
}

/**
 * Converts a value to the type of the option. Some agents offer a choice of "true" and "false" where others have a
 * switch.
 */
function coerceValue({ configOptions }: ChatSession, optionId: string, value: OptionValue): OptionValue {
  // With "true" and "false" on offer, `true` becomes "true"; with "low" and "high" it stays
  // `true`. A string is never turned into a boolean, so "true" for a switch is dropped by the
  // check that follows.
  const isChoice = valuesOf(findOption(configOptions, optionId)).some((offered) => offered.value === String(value))
  return isChoice ? String(value) : value
}

function configOverrideApplies({ configOptions, logger }: ChatSession, configId: string, value: OptionValue): boolean {
  const option = findOption(configOptions, configId)
  // Returns false so that it can end an `||` chain: the warning is logged only when the test
  // before it has failed.
  const drop = (what: string) => {
    logger.warn(`applyOverrides: dropping ${what} config override`, { configId, value })
    return false
  }
  if (!option) return drop('unknown')
  if (option.type === 'boolean') return typeof value === 'boolean' || drop('invalid boolean')
  if (typeof value !== 'string') return drop('invalid select')
  const values = valuesOf(option)
  return values.length === 0 || values.some((offered) => offered.value === value) || drop('unknown select')
}

async function applyModeOverride(session: ChatSession, modeId: string): Promise<void> {
  if (await applyMode(session, modeId)) return
  // Reported before the check below, which may throw, so that the user hears of the refusal in
  // either case.
  reportRefusedPick(session, 'Mode', modeName(session, modeId))
  refuseUnappliedRestriction(session, modeId)
}

/**
 * Doesn't look at whether the mode is in force: call it only once the mode is known to be missing
 * or refused. It returns quietly unless the adapter demands this strictness and the mode is a
 * restricting one.
 */
function refuseUnappliedRestriction(
  { initializedAdapter: adapter, adapterName: agent }: ChatSession,
  modeId: string,
): void {
  if (!adapter.modeLevels?.refuseUnappliedRestriction || !isRestrictingMode(adapter, modeId, 'acp')) return
  throw new AdapterLaunchError(
    `This ${agent} doesn't have the "${modeId}" mode this session requires, and Orvane won't run it unrestricted. Change the session's mode, or select a ${agent} version that has "${modeId}" in Settings > Agents.`,
    'runtime_unsupported',
  )
}

/**
 * Swallows the failure so that one refused value doesn't keep the remaining ones, or the lowering
 * to the organisation's cap, from being applied.
 */
async function applyOption(session: ChatSession, configId: string, value: OptionValue): Promise<void> {
  try {
    await applyConfigOption(session, configId, value)
  } catch (err) {
    session.logger.warn('applyOverrides: setConfigOption failed', { err, configId, value })
    const option = findOption(session.configOptions, configId)
    reportRefusedPick(session, option?.name ?? configId, nameOfValue(option, String(value)))
  }
}

function reportRefusedPick(session: ChatSession, setting: string, value: string): void {
  emitUpdate(session, {
    type: 'status',
    state: session.state,
    message: `Unable to switch ${setting} to ${value}. The agent kept its own setting.`,
    notice: { kind: 'launch_pick_refused', setting, value },
  })
}
