/*
 * Sends picks to the agent while showing them at once. `beginPick` stores a pending entry that
 * remembers what the agent really has, and shows the new value; `settlePick` removes the entry
 * when the answer is in, and puts the old value back after a refusal. Each send must pair the two,
 * because a pending entry hides what the agent reports for that key. Model picks also pass through
 * a slot that merges equal requests, and fall back to older methods for agents that have legacy
 * model state.
 */
import { recordOf } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import { mergeLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { readLegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { requireAgent } from '../agent/agent-calls.ts'
import { artifactsOptionId, reportOptions } from '../agent/capabilities-snapshot.ts'
import { probeAgent } from '../agent/liveness.ts'
import { customRequestSender } from '../queue/steering.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import { findModeOption, findOption, type OptionValue } from '#common/agents/selection/config-options.ts'
import { lowerAgentPermissionsToOrgCap } from './organisation-cap.ts'
import { reportModeOfTurn } from './turn-mode.ts'
import { applyConfigState, modeKey, showValue, type PendingPick, type PickKey } from './reported-options.ts'

/** Sends the agent the modes, models and option values that somebody picks. */

export async function sendMode(session: ChatSession, modeId: string): Promise<void> {
  // Comes before `beginPick`, so that an error here leaves no pending pick behind.
  const { connection, acpSessionId: sessionId } = requireAgent(session)
  const pick = beginPick(session, modeKey, modeId)
  publishOptions(session)
  let isTaken = false
  try {
    await connection.setSessionMode({ sessionId, modeId })
    isTaken = true
  } finally {
    // There is no catch, so a refusal still reaches the caller after the old mode is shown again,
    // and the report on the running turn is skipped.
    settlePick(session, modeKey, pick, isTaken)
    if (!isTaken) publishOptions(session)
  }
  reportModeOfTurn(session)
}

/**
 * Whether the agent can be sent picks. One that is being started takes them with its start, and one that is gone takes
 * none.
 */
export const takesPicks = (session: ChatSession) => session.ready && probeAgent(session) !== 'dead'

/** Shows picks that can't be sent yet. */
export function notePicks(session: ChatSession, picks: LaunchOverrides): void {
  if (!session.ready) {
    session.wantedOverrides = mergeLaunchOverrides(session.wantedOverrides, picks) ?? {}
    return publishState(session)
  }
  const { modelId, modeId, configOverrides = {} } = picks
  // These are only shown, with no pending entry, so the agent's next report of its options may
  // replace them.
  if (modelId !== undefined) showValue(session, session.modelConfigId ?? 'model', modelId)
  if (modeId !== undefined) showValue(session, modeKey, modeId)
  for (const [optionId, value] of Object.entries(configOverrides)) showValue(session, optionId, value)
  publishOptions(session)
}

/** Sends the value of an option. When the same model is picked twice at a time, it is sent once. */
export async function applyConfigOption(session: ChatSession, optionId: string, value: OptionValue): Promise<void> {
  if (optionId === artifactsOptionId) throw new Error('The artifacts switch is applied by restarting the session')
  if (optionId !== session.modelConfigId) return sendConfigOption(session, optionId, value)
  // The second caller shares the first one's promise, and so its failure too.
  if (session.inFlightModelPick?.value === value) return session.inFlightModelPick.settled
  const settled = sendConfigOption(session, optionId, value)
  const pick = { value, settled }
  session.inFlightModelPick = pick
  try {
    await settled
  } finally {
    // A different model may have taken the slot meanwhile. If A ends while B is in flight,
    // clearing the slot would let another pick of B be sent twice.
    if (session.inFlightModelPick === pick) session.inFlightModelPick = null
  }
}

async function sendConfigOption(session: ChatSession, optionId: string, value: OptionValue): Promise<void> {
  const { connection, acpSessionId: sessionId } = requireAgent(session)
  // Taken before `beginPick` changes the options, so that the comparison at the end also sees the
  // picked option as changed.
  const previousOptions = session.configOptions
  const previousTurnModel = session.turnModelId
  const isModel = optionId === session.modelConfigId
  if (isModel && value !== session.currentModelId) {
    // What the agent still says of the running turn is about the model before.
    session.modelPickGeneration++
    session.turnModelId = undefined
  }
  // Read after the increment above, so that a failure can tell whether the model changed again. If
  // the pick raised 4 to 5 and it is still 5, the turn's model is restored; at 6 it is left alone.
  const generation = session.modelPickGeneration
  const pick = beginPick(session, optionId, value)
  const typed = typeof value === 'boolean' ? { type: 'boolean' as const, value } : { value }
  try {
    const answer = recordOf(await connection.setSessionConfigOption({ sessionId, configId: optionId, ...typed }))
    // Settled before the answer is applied: a pick still pending would hide the value in it, for
    // instance when the agent was sent "high" and settled on "medium".
    settlePick(session, optionId, pick, true)
    applyConfigState(session, answer?.configOptions, readLegacyModelState(answer?.models))
  } catch (err) {
    const isOlderAgent = isModel && typeof value === 'string' && session.legacyModelState !== null
    // The pick stays pending during the older calls, so the chosen model remains on show until one
    // of them works or all have failed.
    if (!isOlderAgent || !(await trySetLegacyModel(session, value))) {
      settlePick(session, optionId, pick, false)
      if (session.modelPickGeneration === generation) session.turnModelId ??= previousTurnModel
      publishOptions(session)
      throw err
    }
    settlePick(session, optionId, pick, true)
  }
  publishOptions(session)
  if (isModel) reportOptions(session)
  // The mode can also be set through its option, which doesn't pass through `sendMode`.
  if (optionId === findModeOption(session.configOptions)?.id) reportModeOfTurn(session)
  lowerAgentPermissionsToOrgCap(session, previousOptions)
}

const legacyModelMethods = ['session/set_model', 'session/select_model']

/**
 * Sets the model of an agent that has no option for it. False when the agent knows none of the older methods either.
 */
async function trySetLegacyModel(session: ChatSession, modelId: string): Promise<boolean> {
  const { acpSessionId: sessionId, connection, logger } = session
  const send = customRequestSender(session)
  // A missing connection gives `undefined` here, which is not `false` either, so it counts as
  // closed.
  if (!send || sessionId === undefined || connection?.signal.aborted !== false) return false
  for (const method of legacyModelMethods) {
    try {
      const answer = await send(method, { sessionId, modelId })
      const state = readLegacyModelState(recordOf(answer)?.models ?? answer)
      const known = session.legacyModelState
      // When the answer holds no readable state, the known state is kept with the requested model
      // as the current one.
      applyConfigState(session, null, state ?? (known ? { ...known, currentModelId: modelId } : undefined))
      return true
    } catch (err) {
      // An unknown method is expected here and goes unlogged. After any error the next method is
      // still tried.
      if (recordOf(err)?.code !== rpcCodes.methodNotFound) {
        logger.warn('trySetLegacyModel: method failed', { method, modelId, err })
      }
    }
  }
  return false
}

function beginPick(session: ChatSession, key: PickKey, value: OptionValue): PendingPick {
  const { pendingPicks, configOptions, currentModeId } = session
  const shown = key === modeKey ? currentModeId : findOption(configOptions, key)?.currentValue
  // A pick on top of another one falls back to what the agent really has.
  const earlier = pendingPicks.get(key)
  // If the agent has A and B is pending, picking C records A, not B. Should B then be accepted,
  // `settlePick` changes that to B, which is what a refusal of C falls back to.
  const pick = { value, reported: earlier ? earlier.reported : shown }
  pendingPicks.set(key, pick)
  // `undefined` means that picks aren't being gathered, while `null` means that they are and none
  // has come yet.
  if (session.mcpReapplyPicks !== undefined) {
    session.mcpReapplyPicks = mergeLaunchOverrides(session.mcpReapplyPicks ?? {}, overrideOf(session, key, value))!
  }
  showValue(session, key, value)
  return pick
}

/** Ends a pick: shows what the agent has now, unless something else was picked since. */
function settlePick(session: ChatSession, key: PickKey, pick: PendingPick, isTaken: boolean): void {
  const latest = session.pendingPicks.get(key)
  // Compared by identity, as the same value may have been picked again under a newer entry.
  if (latest === pick) {
    session.pendingPicks.delete(key)
    if (!isTaken) showValue(session, key, pick.reported)
  } else if (latest && isTaken) {
    latest.reported = pick.value
  }
}

/**
 * The mode may come under its symbol or under its option's id; both give `modeId`, so it doesn't
 * end up among the option values.
 */
function overrideOf({ modelConfigId, configOptions }: ChatSession, key: PickKey, value: OptionValue): LaunchOverrides {
  if (key === modeKey || key === findModeOption(configOptions)?.id) return { modeId: String(value) }
  return key === modelConfigId ? { modelId: String(value) } : { configOverrides: { [key]: value } }
}

/**
 * `beginPick`, `settlePick` and `showValue` only change the session, so call this after them to
 * pass the change on.
 */
function publishOptions(session: ChatSession): void {
  session.transport.persistRecovery()
  publishState(session)
}
