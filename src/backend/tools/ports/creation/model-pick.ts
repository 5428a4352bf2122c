/*
 * Settles which model and effort a new session gets, or refuses with a message that the agent can
 * act on. The model comes first, because the effort option is looked up for the model that will
 * run. When the catalogue is a fallback, a chosen model passes unchecked and a refused effort is
 * marked as not verifiable.
 */
import { defaultModelKey, type ModelCatalog } from '#common/agents/capabilities.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import {
  findEffortOption,
  resolveTargetEffort,
  type EffortDecision,
} from '#backend/agents/launch/caps/target-effort.ts'
import { defaultOptionsOf, isLaunchTimeOption, modelIdsOf } from '#common/agents/selection/config-options.ts'
import { terminalCarriedOverrides } from '#backend/agents/launch/selection/terminal-overrides.ts'

export interface ModelPickRequest {
  target: AgentAdapter
  strategy: SessionStrategy
  modelId?: string
  effort?: string
  preset?: { name: string; overrides: LaunchOverrides }
  /** The model and effort of the starting session, when the new one is of the same agent. */
  starter?: LaunchOverrides
  /**
   * Takes precedence over the default that the catalogue names.
   */
  defaultModelId: string | null
}

export type ModelPick =
  /** `verifiable` says that the refusal rests on a catalogue that is known. */
  | { kind: 'refused'; message: string; verifiable: boolean }
  | {
      kind: 'picked'
      /** The model that the request or a preset chose. */
      modelId: string | null
      /**
       * Includes a model that was inherited or is the default; null when none is known.
       */
      runningModelId: string | null
      effortId: string | null
      /** Whether the effort is fixed when the agent starts. */
      effortAtLaunch: boolean
      /**
       * False only in a terminal whose launch does not carry the effort option.
       */
      launchCarriesEffort: boolean
      effort: Extract<EffortDecision, { kind: 'launch' }>
    }

export function pickSessionModel(
  { target, strategy, modelId: named, effort: namedEffort, preset, starter, defaultModelId }: ModelPickRequest,
  catalog: ModelCatalog | undefined,
  isFallback: boolean,
): ModelPick {
  // The request beats the preset. A model inherited from the starter does not count as chosen, so
  // it skips the check below.
  const modelId = named ?? preset?.overrides.modelId ?? null
  if (modelId && !isFallback) {
    const offered = modelIdsOf((catalog && defaultOptionsOf(catalog)) ?? [])
    const refuse = (message: string): ModelPick => ({ kind: 'refused', message, verifiable: true })
    // Without this case the next refusal would offer an empty list of allowed models.
    if (offered.length === 0) {
      return refuse(
        named
          ? `${target.name}'s models are not known to Orvane yet, so modelId can't be checked. Omit modelId to start on its default model.`
          : `Preset "${preset?.name}" selects a model, but ${target.name}'s models are not known to Orvane yet. Remove the preset or wait until its model catalog is available.`,
      )
    }
    if (!offered.includes(modelId)) {
      return refuse(
        `modelId "${modelId}" is not offered by ${target.name}. Allowed: ${offered.join(', ')}. Pass one of those as modelId.`,
      )
    }
  }

  const standardModelId = defaultModelId ?? catalog?.defaultModelId ?? null
  // A preset shuts out the starter even when it names no model. With a starter on A and a default
  // of B, the session runs on A without a preset, and on B with a preset that has no model.
  const runningModelId = modelId ?? (preset ? undefined : starter?.modelId) ?? standardModelId
  const option = catalog && findEffortOption(catalog, runningModelId ?? defaultModelKey)
  const effortId = option?.id ?? null
  // The value is only a probe: what matters is whether an override of this option comes through at
  // all.
  const carried = effortId && terminalCarriedOverrides(target, { configOverrides: { [effortId]: 'any' } })
  const launchCarriesEffort = strategy !== 'terminal' || Boolean(carried)
  // Even in a catalogue marked as unverified, an option that is present and not marked itself can
  // back a refusal.
  const isUnverified =
    catalog?.launchOptionsUnverified && (!option || recordOf(option._meta?.orvane)?.unverified === true)
  const verifiable = !isFallback && !isUnverified

  const source = preset?.overrides ?? starter
  // The later spread wins, so a value in configOverrides replaces one for the same option in
  // launchConfigOverrides.
  const values = { ...source?.launchConfigOverrides, ...source?.configOverrides }
  // A preset's effort is passed as belonging to the running model. A starter's effort goes with
  // the starter's own model, so that a change of model stays visible to the resolver.
  const effort = resolveTargetEffort({
    target,
    catalog,
    modelId: runningModelId,
    starterModelId: preset ? runningModelId : starter ? (starter.modelId ?? standardModelId) : null,
    starterEffort: (effortId && textOf(values[effortId])) || null,
    named: namedEffort,
    launchCarriesEffort,
    verifiable,
  })
  if (effort.kind === 'refused') return { ...effort, verifiable }
  const effortAtLaunch = option !== undefined && isLaunchTimeOption(option)
  return { kind: 'picked', modelId, runningModelId, effortId, effortAtLaunch, launchCarriesEffort, effort }
}
