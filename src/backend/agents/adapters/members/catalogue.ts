import type { CapabilityView } from '#common/agents/capabilities.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { LaunchCatalog } from '#backend/storage/tables/launch-catalogs.ts'
import type { Environment } from '../agent-adapter.ts'

/** What is learned of an agent before a session of it runs. Each `env` is the whole environment of an account. */
export interface CatalogueMembers {
  /** The agent's models and efforts, read from its program without a conversation. Null when it doesn't tell. */
  probeLaunchCatalog?: (program: {
    binaryPath: string
    env: Environment
    logger: ScopedLogger
  }) => Promise<LaunchCatalog | null>
  /** How long a launch catalogue holds; without it, as long as the program and the login stay the same. */
  launchCatalogTtlMs?: number
  /** Who is signed in; only its hash is kept. Null when that cannot be read. */
  launchCatalogIdentity?: (env: Environment) => string | null
  /**
   * Completes an agent's capabilities with what the launch catalogue says. Answers a new record and leaves the given
   * one as it is; `launchSelectOption` makes a launch-time option.
   */
  enrichCapabilities?: (capabilities: CapabilityView, launchCatalog: LaunchCatalog | null) => CapabilityView
  /**
   * A probe switches to each model to read its options. Only for an agent that keeps such a switch to the conversation:
   * others save it as the person's default.
   */
  probesEachModel?: boolean
  appliedEffortReport?: AppliedEffortReport
  /** After what time a folder's slash commands are read again; without it, only on request. */
  commandsCacheMaxAgeMs?: number
  /** How long a probe waits for the agent to tell its slash commands. */
  commandsUpdateWaitMs?: number
}

/** How to learn which reasoning effort an agent applies when none is picked. */
export interface AppliedEffortReport {
  /** The method to ask by; its params are `sessionId` and `models`. */
  extMethod: string
  /** The effort of each model id, null where the model has none. Undefined when the answer is malformed. */
  parse(answer: unknown): Record<string, string | null> | undefined
  askedModels?: (modelIds: string[]) => string[]
  /** The files that `loginIdentity` reads: it isn't asked again while they stay as they are. */
  loginInputs?: (env: Environment) => string[]
  /** Something that differs between logins and can be written as JSON; only its hash is kept. */
  loginIdentity(env: Environment): unknown
  /** The files and folders that decide the effort, beside the variables that begin with one of `envPrefixes`. */
  inputs(env: Environment, folder: string): { files: string[]; dirs: string[] }
  envPrefixes: readonly string[]
}
