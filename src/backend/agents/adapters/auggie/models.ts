import { defaultModelKey, type CapabilityView } from '#common/agents/capabilities.ts'
import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { agentDefaultValue, defaultOptionsOf, launchSelectOption } from '#common/agents/selection/config-options.ts'
import { modelIdsOf, optionsOfModel } from '#common/agents/selection/config-options.ts'
import type { LaunchCatalog } from '#backend/storage/tables/launch-catalogs.ts'
import { effortFlag, type VersionClass } from './program.ts'

export const effortOptionId = 'reasoning_effort'
const effortLevel = /^[a-z][\w-]{0,31}$/i

export const legacyModes = [
  { id: 'default', name: 'Default' },
  { id: 'ask', name: 'Ask' },
]

/**
 * The program's list of models. Null when any of them can't be read: a list with holes would refuse models that exist.
 */
export function parseModelCatalog(listing: string, versionClass: VersionClass = 'legacy'): LaunchCatalog | null {
  const { models: listed, registryAvailable, defaultModelId: named } = recordOf(parseJson(listing)) ?? {}
  if (versionClass === 'unknown' || !Array.isArray(listed) || listed.length === 0 || registryAvailable === false)
    return null
  const isLegacy = versionClass === 'legacy'
  const models: string[] = []
  const modelNames: Record<string, string> = {}
  const effortByModel: Record<string, string[]> = {}
  let defaultModelId: string | undefined
  for (const model of listed.map((entry) => recordOf(entry) ?? {})) {
    const [bareId, provider] = [textOf(model.id), textOf(model.provider)]
    if (!bareId || (!isLegacy && !provider)) return null
    const id = isLegacy ? bareId : `${provider}/${bareId}`
    models.push(id)
    modelNames[id] = textOf(model.displayName) ?? bareId
    if ((named === id || named === bareId) && (isLegacy || provider === 'augment')) defaultModelId = id
    const told = isLegacy ? model.effortLevels : model.selectableEffortLevels
    const levels = (Array.isArray(told) ? told.filter(isText) : []).filter(
      (one) => one !== agentDefaultValue && effortLevel.test(one),
    )
    if (levels.length > 0) effortByModel[id] = [...new Set(levels)]
  }
  return {
    models,
    modelNames,
    ...(defaultModelId && { defaultModelId }),
    effortByModel,
    availableModes: isLegacy ? legacyModes : [],
  }
}

/**
 * The effort that was asked for; undefined for none. It becomes an argument of the program, so anything but a level
 * fails.
 */
export function checkEffort(value: unknown): string | undefined {
  if (value === undefined || value === agentDefaultValue) return undefined
  if (isText(value) && effortLevel.test(value)) return value
  throw new Error(`Cannot apply Auggie reasoning effort: ${JSON.stringify(value)} is not an effort level.`)
}

export const requestedEffort = ({ launchConfigOverrides }: LaunchOverrides) =>
  checkEffort(launchConfigOverrides?.[effortOptionId])

export const effortArgs = (effort: string | undefined) => (effort === undefined ? [] : [effortFlag, effort])

const withoutEffort = (options: SessionConfigOption[]) => options.filter(({ id }) => id !== effortOptionId)

/**
 * Adds the effort option. The program takes an effort only on its command line, and each model has levels of its own.
 */
export function enrichCapabilities(capabilities: CapabilityView, catalog: LaunchCatalog | null): CapabilityView {
  const { effortByModel } = catalog ?? {}
  if (!effortByModel) {
    if (!capabilities.launchOptionsUnverified) return capabilities
    const lists = Object.entries(capabilities.configOptionsByModel).map(([model, options]) => [
      model,
      withoutEffort(options),
    ])
    return { ...capabilities, configOptionsByModel: Object.fromEntries(lists) }
  }
  const defaults = defaultOptionsOf(capabilities) ?? []
  const modelIds = modelIdsOf(defaults)
  const hasOwnEffort = defaults.some(({ category, id }) => category === 'thought_level' && id !== effortOptionId)
  if (hasOwnEffort || modelIds.length === 0) return capabilities

  const listOf = (model: string) => {
    const levels = Object.hasOwn(effortByModel, model) ? effortByModel[model]!.filter(isText) : []
    const values = [agentDefaultValue, ...levels].map((value) => ({
      value,
      name: value[0]!.toUpperCase() + value.slice(1),
    }))
    const effort = launchSelectOption({ id: effortOptionId, name: 'Effort', category: 'thought_level', values })
    return [...withoutEffort(optionsOfModel(capabilities, model) ?? defaults), ...(levels.length > 0 ? [effort] : [])]
  }
  const lists = Object.fromEntries(modelIds.map((model) => [model, listOf(model)]))
  const ofDefault = lists[capabilities.defaultModelId ?? ''] ?? withoutEffort(defaults)
  return { ...capabilities, configOptionsByModel: { ...lists, [defaultModelKey]: ofDefault } }
}
