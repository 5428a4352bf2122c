/*
 * Builds the model, context window and reasoning effort choices for a Copilot launch, and turns
 * chosen values into command-line flags. `probeLaunchCatalog` gets model names from the program's
 * help text. `enrichCapabilities` takes such a catalog and fills in what the option list of each
 * model lacks. Values that come back as overrides pass through `launchConfigArgs` to `optionArgs`,
 * so the ids in the two option tables must stay the same as the keys of `optionFlags`.
 */
import { defaultModelKey, type CapabilityView } from '#common/agents/capabilities.ts'
import { isText } from '#common/json/checks.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import {
  agentDefaultValue,
  findModelOption,
  launchSelectOption,
  valuesOf,
} from '#common/agents/selection/config-options.ts'
import type { LaunchCatalog } from '#backend/storage/tables/launch-catalogs.ts'
import type { CatalogueMembers } from '../members/catalogue.ts'
import { askProgram } from '../shared/ask-program.ts'
import { hasOwnProvider } from './home.ts'

const helpTimeoutMs = 20_000
const automaticModel = 'auto'

/** Flags for the options that the program takes on its command line, by option id. */
export const optionFlags: Readonly<Record<string, string>> = {
  contextTier: '--context',
  reasoning_effort: '--reasoning-effort',
}

const agentDefault = { value: agentDefaultValue, name: 'Default' }
const contextTier = {
  id: 'contextTier',
  name: 'Context window',
  values: [agentDefault, { value: 'long_context', name: 'Long' }],
}
const reasoningEffort = {
  id: 'reasoning_effort',
  name: 'Reasoning effort',
  category: 'thought_level',
  values: [
    agentDefault,
    { value: 'low', name: 'Low' },
    { value: 'medium', name: 'Medium' },
    { value: 'high', name: 'High' },
    { value: 'xhigh', name: 'Extra high' },
  ],
}

/**
 * An unknown id and the default value both give an empty list, so the program keeps its own
 * setting. For example `reasoning_effort` with `high` gives `--reasoning-effort=high`.
 * `Object.hasOwn` keeps an id such as `constructor` from finding an inherited member.
 */
export const optionArgs = (optionId: string, value: string | boolean) =>
  Object.hasOwn(optionFlags, optionId) && value !== agentDefaultValue ? [`${optionFlags[optionId]}=${value}`] : []

export const launchConfigArgs = ({ launchConfigOverrides = {} }: LaunchOverrides) =>
  Object.entries(launchConfigOverrides).flatMap(([optionId, value]) => optionArgs(optionId, value))

/** Reads the models that the program's help lists. They are GitHub's, and of no use with another provider. */
export const probeLaunchCatalog: NonNullable<CatalogueMembers['probeLaunchCatalog']> = async ({ binaryPath, env }) => {
  if (hasOwnProvider(env)) return { ownProvider: true }
  const help = await askProgram(() => ({ path: binaryPath, env: {} }), ['help', 'config'], env, helpTimeoutMs)
  // The list must follow the `model` line directly and ends at the first line that isn't a quoted
  // item. Without help text or without a list the result is null, not an empty catalog.
  const list = /^\s*`model`:.*((?:\r?\n\s+- ".*)+)/m.exec(help ?? '')?.[1]
  return list ? { models: [...list.matchAll(/- "([^"]+)"/g)].map(([, model]) => model!) } : null
}

export function enrichCapabilities(view: CapabilityView, catalog: LaunchCatalog | null): CapabilityView {
  const isFixed = catalog?.ownProvider === true
  const models = catalog?.models?.filter(isText) ?? []
  const entries = Object.entries(view.configOptionsByModel)

  function enrich(given: SessionConfigOption[]): SessionConfigOption[] {
    const own = findModelOption(given)
    // The given model option goes when the provider is fixed, or when a merged one replaces it
    // below. With neither, it stays as it came.
    const options = given.filter((option) => option !== own || !(isFixed || models.length > 0))
    // The category counts too, so an effort option that the agent offers under another id isn't
    // doubled.
    const hasEffort = given.some(
      ({ id, category }) => id === reasoningEffort.id || category === reasoningEffort.category,
    )
    if (!isFixed && models.length > 0) options.push(modelOption(models, own))
    if (!given.some(({ id }) => id === contextTier.id)) options.push(launchSelectOption(contextTier))
    if (!hasEffort) options.push(launchSelectOption(reasoningEffort))
    return options
  }

  // With no model known yet, one empty list under the default key still receives the launch
  // options.
  const lists = entries.length > 0 ? entries : [[defaultModelKey, []] as [string, SessionConfigOption[]]]
  return {
    ...view,
    configOptionsByModel: Object.fromEntries(lists.map(([model, options]) => [model, enrich(options)])),
  }
}

/**
 * The choice of a model. What the account itself offered comes first, under its own names: it may be newer than the
 * program's help.
 */
function modelOption(models: string[], own: SessionConfigOption | undefined): SessionConfigOption {
  const offered = own ? valuesOf(own) : []
  // With `a` offered and `a`, `b` in the catalog, this leaves `auto` and `b`. The set drops a
  // second `auto`.
  const others = [...new Set([automaticModel, ...models])].filter(
    (model) => !offered.some(({ value }) => value === model),
  )
  return {
    id: own?.id ?? 'model',
    name: 'Model',
    category: 'model',
    type: 'select',
    currentValue: isText(own?.currentValue) ? own.currentValue : automaticModel,
    options: [...offered, ...others.map((value) => ({ value, name: value }))],
  }
}
