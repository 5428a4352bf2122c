import type { ResumeSource } from '#common/session/record.ts'
import type { ClosedSecrets } from '#common/agents/launch-wait.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import type { TerminalMembers } from './terminal.ts'

/** How the program is found and started to speak the Agent Client Protocol. */
export interface AcpLaunchMembers {
  /** A program name or a path. */
  readonly command: string
  readonly args: readonly string[]
  /** Variables that are added to the environment of every launch. */
  env?: Environment
  /** Says that the variables of a custom agent can't be decrypted. The agent must not start without them. */
  closedEnv?: ClosedSecrets
  /** The name to look for on the search path; without it, `command`. */
  pathBinaryName?: string
  /** The program that the user chose in the settings. */
  resolveUserBinaryPath?: () => string | null
  /**
   * Copies of the program inside desktop applications, the best first; used when the program isn't installed by itself.
   */
  applicationCopies?: () => { path: string; version: string | null }[]
  /** Where an installed package keeps the native program behind its launcher script, for this machine. */
  nativeBinary?: (installed: { entry: string; root: string }) => string[] | null
  /** The bundle that speaks the protocol for an agent which doesn't itself. */
  bridge?: string
  /**
   * The oldest version of the program that the bridge was made for. An older one may work, and is blamed only when
   * something fails.
   */
  bridgeMadeFor?: string
  prepareBridgeEnv?: (adapter: AgentAdapter) => Environment
  /** Arguments that point the program at the account's home. */
  homeArgs?: (env: Environment) => string[]
  acpLaunchConfigArgs?: (overrides: LaunchOverrides) => string[]
  /** Asked before every launch. When it fails, the launch is refused and the user reads its message. */
  prepareLaunch?: (launch: LaunchToPrepare) => PreparedLaunch | Promise<PreparedLaunch>
  /** The last change of a chat's environment, for an agent whose hooks come sealed. */
  prepareAcpEnv?: TerminalMembers['prepareTerminalEnv']
  /** Fails when what `prepareLaunch` found no longer holds; asked right before the process starts. */
  assertLaunchCurrent?: (env: Environment) => void
  /** Every model has the same configuration options. */
  acpUniformModelOptions?: boolean
  checkInstalled?: () => boolean
  /** @uncalled */
  checkInstalledAsync?: () => Promise<boolean>
}

export interface LaunchToPrepare {
  /** Null when the program doesn't tell. */
  cliVersion: string | null
  resumeHandle?: string
  resumeSource?: ResumeSource
  overrides: LaunchOverrides
  env: Environment
  cwd: string
  strategy: SessionStrategy
}

export interface PreparedLaunch {
  /** Takes the place of the resume source that the caller gave. */
  resumeSource?: ResumeSource
  /** Variables that are added to the launch environment. */
  env: Environment
  /** Members that take the place of the adapter's own for this launch. */
  config?: Pick<AcpLaunchMembers, 'acpUniformModelOptions' | 'acpLaunchConfigArgs'>
}
