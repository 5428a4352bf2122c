/*
 * Decides which of a person's picks an agent can take as command-line arguments, and builds those
 * arguments. `carriesOption` is the one rule for options, shared by the strict path, which throws
 * at the first pick that can't be carried, and the lenient one, which drops such picks.
 * `terminalOverrideArgs` takes the lenient path, so a caller who wants the person to hear of a
 * refused pick has to call `assertTerminalOverrides` first.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import type { OptionValues } from '#common/agents/selection/launch-options.ts'

/** Checks and applies picks for an agent in a terminal. Pass the adapter as `gateTerminalMembers` left it. */

export class UnsupportedTerminalConfigOptionError extends CodedError {
  override name = 'UnsupportedTerminalConfigOptionError'
  /** What can't be picked: `model`, `mode` or the id of an option. */
  readonly optionId: string

  constructor(optionId: string) {
    super('unsupported_terminal_config_option', `This agent takes no "${optionId}" when it runs in a terminal.`, {
      kind: 'invalid',
    })
    this.optionId = optionId
  }
}

/**
 * Without `terminalConfigArgs` no option is carried; with it but without a list of ids, every
 * option is. The launch model option needs no place in the list.
 */
function carriesOption(adapter: AgentAdapter, optionId: string): boolean {
  const { terminalConfigArgs, terminalConfigOptionIds: ids, terminalLaunchModelOptionId } = adapter
  return Boolean(terminalConfigArgs) && (!ids || ids.includes(optionId) || optionId === terminalLaunchModelOptionId)
}

const optionPicks = ({ configOverrides = {}, launchConfigOverrides = {} }: LaunchOverrides) => [
  ...Object.entries(configOverrides),
  ...Object.entries(launchConfigOverrides),
]

export function terminalCarriedOverrides(
  adapter: AgentAdapter,
  overrides: LaunchOverrides = {},
): LaunchOverrides | undefined {
  const carried = (values: OptionValues = {}) =>
    Object.fromEntries(Object.entries(values).filter(([optionId]) => carriesOption(adapter, optionId)))
  // Where the adapter lacks the function for a model or mode, `&&` yields undefined, which takes
  // the place of the value spread in above. The order of these members therefore matters.
  return compactLaunchOverrides({
    ...overrides,
    modelId: adapter.terminalModelArgs && overrides.modelId,
    modeId: adapter.terminalModeArgs && overrides.modeId,
    configOverrides: carried(overrides.configOverrides),
    launchConfigOverrides: carried(overrides.launchConfigOverrides),
  })
}

/**
 * An empty model or mode counts as not picked and passes. Of several unsupported picks the error
 * names one: model before mode before options.
 */
export function assertTerminalOverrides(adapter: AgentAdapter, overrides: LaunchOverrides = {}): void {
  if (overrides.modelId && !adapter.terminalModelArgs) throw new UnsupportedTerminalConfigOptionError('model')
  if (overrides.modeId && !adapter.terminalModeArgs) throw new UnsupportedTerminalConfigOptionError('mode')
  const refused = optionPicks(overrides).find(([optionId]) => !carriesOption(adapter, optionId))
  if (refused) throw new UnsupportedTerminalConfigOptionError(refused[0])
}

export function terminalOverrideArgs(adapter: AgentAdapter, overrides?: LaunchOverrides): string[] {
  const carried = terminalCarriedOverrides(adapter, overrides) ?? {}
  const { modeId, modelId } = carried
  // The `!` marks hold because `carried` has a mode, model or option only where the adapter has
  // the matching function. With a model given, the launch model option is skipped, so that the
  // command doesn't name a model twice.
  return [
    ...(modeId ? adapter.terminalModeArgs!(modeId) : []),
    ...(modelId ? adapter.terminalModelArgs!(modelId) : []),
    ...optionPicks(carried)
      .filter(([optionId]) => !modelId || optionId !== adapter.terminalLaunchModelOptionId)
      .flatMap(([optionId, value]) => adapter.terminalConfigArgs!(optionId, value)),
  ]
}
