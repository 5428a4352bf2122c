import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Environment } from '../agent-adapter.ts'

/** Where the program keeps its login, configuration and history, and how it is pointed at another such folder. */
export interface HomeLayout {
  /** The folder that `env` points the program at, else its default folder. */
  configDir(env: Environment): string
  /** The variables that point the program at `folder`: `configDir(envFor(folder))` is `folder` or lies in it. */
  envFor(folder: string): Environment
  /** Names in the folder that are linked from the normal home into every account's. Never a login. */
  sharedEntries: readonly SharedEntry[]
  /** Folders of conversations, linked while an account shares its history. The first holds the transcripts. */
  historyEntries: readonly string[]
  /** A new account shares its history unless it is told not to. */
  sharedHistoryInPlace?: boolean
  /**
   * Inherited variables that would sign a named account in as somebody else. A launch of such an account gets them
   * empty.
   */
  loginVariables?: readonly string[]
  /** `config.json` names the last user who logged in. Orvane copies that from the normal home's into an account's. */
  carriesLoginPointer?: boolean
  /** What else a named account's home needs before a launch. A failure is logged. */
  prepareHome?: (homes: { normalEnv: Environment; accountEnv: Environment; logger: ScopedLogger }) => Promise<void>
}

export interface SharedEntry {
  name: string
  kind: 'dir' | 'file'
}
