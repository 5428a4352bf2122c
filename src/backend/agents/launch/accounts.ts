import type { AgentAccountRow } from '#backend/storage/tables/agent-accounts.ts'
import type { AgentAdapter, AgentAdapterId, Environment } from '#backend/agents/adapters/agent-adapter.ts'

/** The logins under which agents run. An account id of null is the program's own login. */
export interface AgentAccounts {
  /** The account that Orvane keeps for the agent under this id, if there is one. */
  owned(adapterId: AgentAdapterId, accountId: string | null): Pick<AgentAccountRow, 'id' | 'label'> | undefined
  row(accountId: string): Pick<AgentAccountRow, 'historyMode' | 'baseAdapterId'> | undefined
  /**
   * The account that a request for `accountId` means; null for the program's own login. The id of an account that is
   * gone stays as it is.
   */
  effectiveAccount(adapterId: AgentAdapterId, accountId: string | null): string | null
  /** The variables that an account adds to the environment of a launch. */
  spawnEnv(adapterId: AgentAdapterId, accountId: string | null): Environment
  /** Resolves when everything that a launch needs of the account is in place. */
  awaitReady(adapterId: AgentAdapterId, accountId: string | null): Promise<void>
  /**
   * Identifies the store in which an account's conversations are kept; undefined for agents that keep all in one place.
   */
  conversationScope(adapterId: AgentAdapterId, accountId: string | null): string | undefined
  /** Whether the account reads the history of the program's own login. */
  sharesHistory(accountId: string): boolean
  holdsConversation(accountId: string, conversationIds: readonly string[]): boolean
}

/** The name of a login as the person knows it. */
export function labelOfLogin(
  accounts: Pick<AgentAccounts, 'owned'>,
  { id, name, supportsMultiAccount }: Pick<AgentAdapter, 'id' | 'name' | 'supportsMultiAccount'>,
  accountId: string | null,
): string {
  const label = accounts.owned(id, accountId)?.label
  const isDefault = accountId === null && supportsMultiAccount === true
  return name + (label ? ` (${label})` : isDefault ? ' (default account)' : '')
}

/** The key under which the holds, usage and sign-in state of an account are kept. An account's id holds no slash. */
export const accountSlotOf = (adapterId: AgentAdapterId, accountId: string | null) =>
  `${accountId ?? 'own'}/${adapterId}`

export function scopeOfSlot(accountSlot: string): { adapterId: AgentAdapterId; accountId: string | null } {
  const [account = '', ...adapter] = accountSlot.split('/')
  return { adapterId: adapter.join('/'), accountId: account === 'own' ? null : account }
}
