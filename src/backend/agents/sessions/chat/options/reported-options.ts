import type { LegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { readConfigOptions, readModeState } from '#backend/agents/sessions/content/offered-options.ts'
import { textOf } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'
import {
  findModelOption,
  findModeOption,
  offers,
  valuesOf,
  withValue,
  labelOptions,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'

/** Keeps what the agent says of its modes, models and options. Picks that it has not answered yet stay as they are. */

/** The key of the mode among the picks, beside the ids of options. */
export const modeKey = Symbol('mode')
export type PickKey = string | typeof modeKey

/** A value that the agent was sent. It is shown until the agent has answered, whatever it reports meanwhile. */
export interface PendingPick {
  value: OptionValue
  /** The value that the agent has, to be shown again if it refuses. */
  reported: OptionValue | undefined
}

/** Takes the agent's modes; `reported` is what it sent. */
export function applyModes(session: ChatSession, reported: unknown): void {
  const modes = readModeState(reported)
  if (!modes) return
  session.availableModes = modes.availableModes
  applyCurrentMode(session, modes.currentModeId)
}

/**
 * Applies a change of the mode that the agent tells, by itself or among its options. When an answer of the user has
 * brought the mode, the session keeps it.
 */
export function followMode(session: ChatSession, apply: () => void): void {
  const { currentModeId: before, wideAnswer } = session
  apply()
  const { allowances, callbacks, currentModeId } = session
  if (currentModeId === before || currentModeId === undefined || !wideAnswer) return
  session.wideAnswer = null
  // Another mode takes it back, which no allowance would hear of.
  if (wideAnswer.allowanceKey !== undefined && allowances.delete(wideAnswer.allowanceKey)) callbacks.onAllowed(session)
  callbacks.onModeAnswered(session, currentModeId)
}

export function applyCurrentMode(session: ChatSession, reported: unknown): void {
  const modeId = textOf(reported)
  if (modeId === undefined) return
  const { pendingPicks, configOptions } = session
  const pick = pendingPicks.get(modeKey) ?? pendingPicks.get(findModeOption(configOptions)?.id ?? modeKey)
  if (pick) pick.reported = modeId
  else showValue(session, modeKey, modeId)
}

/** Takes the agent's options; `reported` is what it sent. */
export function applyConfigState(session: ChatSession, reported: unknown, legacyModel?: LegacyModelState): void {
  const options = readConfigOptions(reported)
  if (!options && !legacyModel) return
  session.agentReportedCapabilities = true
  if (legacyModel) session.legacyModelState = legacyModel
  const list = options ?? session.configOptions
  const modelOption = findModelOption(list)
  const lacksModel = !modelOption || (!options && modelOption.id === 'model')
  const fromLegacy = lacksModel && session.legacyModelState ? legacyModelOption(session.legacyModelState) : undefined
  const withModel = modelOption
    ? list.map((option) => (option === modelOption ? fromLegacy : undefined) ?? option)
    : list

  const previousModel = session.currentModelId
  storeOptions(
    session,
    (fromLegacy && !modelOption ? [...withModel, fromLegacy] : withModel).map((option) => {
      const pick = session.pendingPicks.get(option.id)
      if (!pick || !(options || option === fromLegacy)) return option
      pick.reported = option.currentValue
      return withValue(option, pick.value)
    }),
  )
  const { currentModelId, inFlightModelPick } = session
  // The agent went over to another model by itself.
  if (currentModelId !== previousModel && currentModelId !== inFlightModelPick?.value) session.modelPickGeneration++
}

function legacyModelOption({ availableModels, currentModelId }: LegacyModelState): SessionConfigOption {
  const options = availableModels.map(({ modelId, name, description }) => ({ value: modelId, name, description }))
  return { type: 'select', id: 'model', name: 'Model', category: 'model', currentValue: currentModelId, options }
}

/** Stores the options, and keeps what follows from them in step. */
export function storeOptions(session: ChatSession, options: SessionConfigOption[]): void {
  session.configOptions = labelOptions(session.initializedAdapter, withDefaultModel(session, options))
  const model = findModelOption(session.configOptions)
  session.modelConfigId = model?.id
  if (model) session.currentModelId = String(model.currentValue)
  const mode = findModeOption(session.configOptions)
  if (mode) session.currentModeId = String(mode.currentValue)
}

/**
 * Adds the agent's default model to its choices: an agent may list the model of its own configuration only while that
 * one is chosen, and the way back to it must stay.
 */
function withDefaultModel(
  { agentDefaultModelId, configOptions: before }: ChatSession,
  options: SessionConfigOption[],
): SessionConfigOption[] {
  const model = findModelOption(options)
  const ownModel = valuesOf(findModelOption(before)).find(({ value }) => value === agentDefaultModelId)
  if (!ownModel || model?.type !== 'select' || offers(model, ownModel.value)) return options
  return options.map((option) => (option === model ? { ...model, options: [ownModel, ...valuesOf(model)] } : option))
}

/** Shows a value that the agent has not told: of a pick that was just sent, or that came to nothing. */
export function showValue(session: ChatSession, key: PickKey, value: OptionValue | undefined): void {
  if (key === modeKey) session.currentModeId = value === undefined ? undefined : String(value)
  if (value === undefined) return
  storeOptions(
    session,
    session.configOptions.map((option) => {
      const isMeant = key === modeKey ? option === findModeOption(session.configOptions) : option.id === key
      const isOffered = key !== modeKey || valuesOf(option).some((offered) => offered.value === value)
      return isMeant && isOffered ? withValue(option, value) : option
    }),
  )
}

/** Remembers what the agent does without the launch's own choices. */
export function rememberAgentDefaults(session: ChatSession): void {
  session.agentDefaultModeId = session.currentModeId
  session.agentDefaultModelId = session.currentModelId
  session.agentDefaultConfigValues = Object.fromEntries(
    session.configOptions.map(({ id, currentValue }) => [id, currentValue]),
  )
}
