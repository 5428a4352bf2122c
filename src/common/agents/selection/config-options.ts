import { defaultModelKey, type ModelCatalog } from '#common/agents/capabilities.ts'
import { recordOf } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'

export type OptionValue = string | boolean

interface NamedValue {
  value: string
  name: string
}

/** The values that a selection offers, whether or not the agent groups them. */
export function valuesOf(option: SessionConfigOption | undefined): NamedValue[] {
  if (option?.type !== 'select') return []
  return option.options.flatMap((entry) => ('options' in entry ? entry.options : [entry]))
}

export const nameOfValue = (option: SessionConfigOption | undefined, value: string) =>
  valuesOf(option).find((offered) => offered.value === value)?.name ?? value

export const findOption = (options: readonly SessionConfigOption[], id: string | undefined) =>
  options.find((option) => option.id === id)

/** The option that carries the model, for agents that have one. */
export const findModelOption = (options: readonly SessionConfigOption[]) =>
  options.find(({ category }) => category === 'model') ?? findOption(options, 'model')

/** The option that carries the mode, for agents that don't have modes of the protocol's kind. */
export const findModeOption = (options: readonly SessionConfigOption[]) =>
  options.find(({ type, category }) => type === 'select' && category === 'mode')

export const withValue = (option: SessionConfigOption, currentValue: OptionValue) =>
  ({ ...option, currentValue }) as SessionConfigOption

/** Gives options the names that users know in place of the agent's own. */
export function labelOptions(
  { configOptionLabels: labels = {} }: { configOptionLabels?: Readonly<Record<string, string>> | undefined },
  options: readonly SessionConfigOption[],
): SessionConfigOption[] {
  return options.map((option) => ({ ...option, name: labels[option.id] ?? option.name }))
}

export const offers = (option: SessionConfigOption | undefined, value: unknown) =>
  valuesOf(option).some((offered) => offered.value === value)

export const modelIdsOf = (options: readonly SessionConfigOption[]) =>
  valuesOf(findModelOption(options)).map(({ value }) => value)

/** Undefined when the model has no list of its own. */
export const optionsOfModel = ({ configOptionsByModel: lists }: ModelCatalog, modelId: string) =>
  Object.hasOwn(lists, modelId) ? lists[modelId] : undefined

/** The options that apply when no model is named. */
export const defaultOptionsOf = (catalog: ModelCatalog) =>
  optionsOfModel(catalog, catalog.defaultModelId ?? defaultModelKey) ?? optionsOfModel(catalog, defaultModelKey)

/** The value by which an option says "whatever the agent would choose". */
export const agentDefaultValue = 'default'

/** A choice that the agent takes only on its command line: its picks go to `launchConfigOverrides`. */
export function launchSelectOption({
  values,
  currentValue = values[0]?.value ?? agentDefaultValue,
  ...option
}: {
  id: string
  name: string
  category?: string
  values: NamedValue[]
  currentValue?: string
}): SessionConfigOption {
  return { ...option, type: 'select', currentValue, options: values, _meta: { orvane: { launchTime: true } } }
}

export const isLaunchTimeOption = ({ _meta }: SessionConfigOption) => recordOf(_meta?.orvane)?.launchTime === true
