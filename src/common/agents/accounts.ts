import type { AgentAccount } from './account-switch.ts'

export const historyModes = ['shared', 'isolated'] as const
export type HistoryMode = (typeof historyModes)[number]

/** An entry of the shared configuration of which an account has a copy that differs. */
export interface ConfigDrift {
  name: string
  sharedPath: string
}

export type LoginState = Pick<AgentAccount, 'login' | 'signedOut' | 'refused' | 'signedInWithoutLogin'>

export interface ListedAgentAccount extends AgentAccount {
  color?: string
  /**
   * How the account's configuration differs from the program's own, without the entries that the user chose to keep.
   */
  configDrift?: ConfigDrift[]
}

/** What goes with an account, for the user to agree to. */
export interface AccountRemovalSummary {
  /** The most recently active first. */
  tasks: { id: string; name: string; deletedSessions: number; runningSessions: number }[]
  deletedSessions: number
  deletedSessionIds: string[]
  deletedTasks: number
  keptSessions: number
  runningSessions: number
}
