import type { LogLevel, ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** What holds for every back end of this process, set before the first one is built. */
export interface CoreConfiguration {
  /** Schemes of addresses that open Orvane. */
  linkSchemes: readonly string[] | null
  /** The profile that such an address means when it names none. */
  linkProfileId?: string
  /** Hosts whose addresses lead into Orvane too. */
  originLinkHosts: readonly string[] | null
  agentRuntime: { sourceRoot: string; packaged: boolean } | null
  /** Answers git's questions for passwords. */
  askpass?: { script: string; env: Readonly<Record<string, string>> }
  coreLogging?: { logger: ScopedLogger; level: LogLevel; verbose: boolean }
  agentProfile: string | null
  /** Whether the accounts of an agent read each other's conversations. */
  accountHistoryMode: 'shared' | 'separate' | null
  /** Finds the folder that a repository's worktrees have in common. */
  commonDirExec?: (repoPath: string) => Promise<string>
  missingCheckoutListener?: (path: string) => void
}

const unset = {
  linkSchemes: null,
  originLinkHosts: null,
  agentRuntime: null,
  agentProfile: null,
  accountHistoryMode: null,
  commonDirExec: undefined,
  missingCheckoutListener: undefined,
} as const

let current: CoreConfiguration = unset

export const coreConfiguration = (): Readonly<CoreConfiguration> => current

export function configureBackendCore(configuration: Partial<CoreConfiguration>): void {
  current = { ...current, ...configuration }
}

/** Leaves the log and the answers to git as they are: what is still running needs them. */
export function resetBackendCore(): void {
  current = { ...current, ...unset }
}
