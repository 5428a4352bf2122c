import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'

export type OptionValue = string | boolean

interface NamedValue {
  value: string
  name: string
}

/** What a selection offers, whether or not the agent groups it. */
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

/** With the names that users know in place of the agent's own. */
export function labelOptions(
  { configOptionLabels: labels = {} }: AgentAdapter,
  options: readonly SessionConfigOption[],
): SessionConfigOption[] {
  return options.map((option) => ({ ...option, name: labels[option.id] ?? option.name }))
}
