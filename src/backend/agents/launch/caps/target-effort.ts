import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import { defaultOptionsOf, optionsOfModel, valuesOf } from '#common/agents/selection/config-options.ts'

export interface TargetEffortRequest {
  target: { name: string }
  catalog: ModelCatalog | null | undefined
  /** The model of the agent that is started; null for its default model. */
  modelId: string | null
  starterModelId: string | null
  starterEffort: string | null
  named?: string
  /** Whether a launch can set the effort: a terminal program may have no option for it. */
  launchCarriesEffort: boolean
  /** Whether the catalogue is the account's own, and can be trusted to list every effort. */
  verifiable: boolean
}

export type EffortDecision =
  | { kind: 'launch'; value: string | null; effortDefaulted?: true }
  | { kind: 'refused'; message: string }

/** The option that carries the reasoning effort of a model. */
export function findEffortOption(catalog: ModelCatalog, modelId: string | null): SessionConfigOption | undefined {
  const options = modelId === null ? defaultOptionsOf(catalog) : optionsOfModel(catalog, modelId)
  return options?.find(({ category }) => category === 'thought_level')
}

export function resolveTargetEffort(request: TargetEffortRequest): EffortDecision {
  const { target, catalog, modelId, starterModelId, starterEffort, named } = request
  const launch = (value: string | null): EffortDecision => ({ kind: 'launch', value })
  const refused = (message: string): EffortDecision => ({ kind: 'refused', message })
  const defaulted: EffortDecision = { kind: 'launch', value: null, ...(starterEffort && { effortDefaulted: true }) }
  const inherited = modelId === starterModelId ? starterEffort : null
  const unhonoured = `so effort:"${named}" can't be honoured. Drop effort`

  if (!request.launchCarriesEffort) {
    return named ? refused(`${target.name} takes no effort when it runs in a terminal, ${unhonoured}.`) : defaulted
  }
  if (!request.verifiable) return named || inherited ? launch(named || inherited) : defaulted

  const allowed = valuesOf(catalog ? findEffortOption(catalog, modelId) : undefined).map(({ value }) => value)
  if (!named) {
    if (inherited && allowed.includes(inherited)) return launch(inherited)
    return allowed.length > 0 ? defaulted : launch(null)
  }
  if (allowed.includes(named)) return launch(named)
  const subject = modelId ?? target.name
  return refused(
    allowed.length === 0
      ? `${subject} has no effort levels Orvane can verify, ${unhonoured}, or pick another model from agent_list.`
      : `effort "${named}" is not offered by ${subject}. Allowed: ${allowed.join(', ')}. Pass one of those as effort.`,
  )
}
