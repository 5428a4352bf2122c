import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { AdapterLaunchError } from './launch-errors.ts'
import { isRestrictingMode } from './mode-levels.ts'

export interface TerminalLaunch {
  /** The adapter as `gateTerminalMembers` left it. */
  adapter: AgentAdapter
  /** The program's version; null when it could not be read. */
  version: string | null
  /** Has the next launch read the version again. */
  forgetVersion(): void
}

/** Refuses a launch in a mode that restricts the agent, when the installed version has no argument for that mode. */
export function assertTerminalModeSupported(
  declared: AgentAdapter,
  launch: TerminalLaunch,
  { strategy, overrides }: { strategy: SessionStrategy; overrides?: LaunchOverrides },
): void {
  const modeId = overrides?.modeId
  if (strategy !== 'terminal' || !modeId || !isRestrictingMode(declared, modeId, strategy)) return
  const canStartIn = (adapter: AgentAdapter) => (adapter.terminalModeArgs?.(modeId).length ?? 0) > 0
  if (!canStartIn(declared) || canStartIn(launch.adapter)) return

  launch.forgetVersion()
  const { name } = declared
  const { version } = launch
  const program = version === null ? `This ${name}, whose version could not be read,` : `${name} ${version}`
  throw new AdapterLaunchError(
    `${program} can't be started in the "${modeId}" mode this session requires, and Orvane won't start it unrestricted. Change the session's mode, or select a ${name} version that has "${modeId}" in Settings > Agents.`,
    'runtime_unsupported',
  )
}
