import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

export interface SelectableAccount {
  /** Null: the login of the agent's own program. */
  id: string | null
  label: string
  /** It is signed in, and nothing else keeps an agent from running under it. */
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
  /** The list may be a little older than the account's last sign-in; it knows of that afterwards. */
  readLogin(adapterId: AgentAdapterId, accountId: string | null): Promise<void>
  /** A session now runs under another account. */
  noteMove(move: AccountMove): void
}
