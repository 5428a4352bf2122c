import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

export interface SelectableAccount {
  /** The account's id; null for the login of the agent's own program. */
  id: string | null
  label: string
  /** The account is signed in, and nothing else keeps an agent from running under it. */
  isReady: boolean
}

export interface AccountMove {
  adapterId: AgentAdapterId
  sessionId: string
  fromAccountId: string | null
  toAccountId: string | null
  trigger: string
}

/** The accounts that an agent's sessions can go over to, in the order in which they follow each other. */
export interface SelectableAccounts {
  list(adapterId: AgentAdapterId): readonly SelectableAccount[]
  /** Reads the account's login: the list may be a little older than its last sign-in, and knows of that afterwards. */
  readLogin(adapterId: AgentAdapterId, accountId: string | null): Promise<void>
  /** Notes that a session now runs under another account. */
  noteMove(move: AccountMove): void
}
