import { parseJson } from '#common/json/read.ts'
import type { AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentPickKey, type AgentPick } from './adapter-capabilities.ts'

/** An option in a list of settings. */
export interface SettingsOption {
  value: string
  name: string
  description?: string | undefined
  /** Why the option can't be chosen. */
  disabledReason?: string | undefined
}

/** An agent, with the account that is to run it. */
export interface AgentOption extends SettingsOption {
  /** The agent's name, set when the agent has several options. */
  groupName?: string
  account?: ListedAgentAccount
  adapterName?: string
}

/** Writes an agent and account as an option's value. */
export const encodeAgentOption: (pick: AgentPick) => string = agentPickKey

/** Reads an option's value; null when it names no agent. */
export function decodeAgentOption(value: string): AgentPick | null {
  const parts = parseJson(value)
  if (!Array.isArray(parts) || parts.length !== 2) return null
  const [adapterId, accountId] = parts as unknown[]
  if (typeof adapterId !== 'string' || (accountId !== null && typeof accountId !== 'string')) return null
  return { adapterId, accountId }
}

interface AgentOptionsSource {
  agent: Pick<AgentListEntry, 'id' | 'name'>
  accounts: readonly ListedAgentAccount[]
  loginLabel: (account: ListedAgentAccount) => string
  /** The label of the option that picks the agent without an account; it stands above the accounts. */
  topLabel?: string | undefined
  disabledReason?: string | undefined
}

export function buildAgentAccountOptions(source: AgentOptionsSource): AgentOption[] {
  const { agent, accounts, disabledReason, loginLabel, topLabel } = source
  const reason = disabledReason === undefined ? {} : { disabledReason }
  const option = (accountId: string | null, name: string): AgentOption => ({
    value: encodeAgentOption({ adapterId: agent.id, accountId }),
    name,
    adapterName: agent.name,
    ...reason,
  })
  if (accounts.length === 0) return [option(null, agent.name)]

  const isGrouped = accounts.length > 1 || accounts.some((account) => loginLabel(account) !== agent.name)
  const hasTop = topLabel !== undefined && accounts.length > 1
  const ofAccounts = accounts.map((account): AgentOption => ({
    // Without a top row, the program's own login is what runs when no account is named.
    ...option(account.isCli && !hasTop ? null : account.id, loginLabel(account)),
    ...(isGrouped && !account.isCli && { groupName: agent.name }),
    account,
  }))
  return hasTop ? [option(null, topLabel), ...ofAccounts] : ofAccounts
}

/** The listed agents to which an account can be added. When the current agent is among them, it is the only one. */
export function listAddAccountTargets<Agent extends Pick<AgentListEntry, 'id' | 'supportsMultiAccount'>>(
  options: readonly AgentOption[],
  agents: readonly Agent[],
  currentAgentId: string | null,
): Agent[] {
  const ids = new Set(options.flatMap(({ value }) => decodeAgentOption(value)?.adapterId ?? []))
  const disabled = new Set(
    options.filter((each) => each.disabledReason !== undefined).map(({ value }) => decodeAgentOption(value)?.adapterId),
  )
  const targets = [...ids].flatMap((id) => {
    const agent = agents.find((each) => each.id === id)
    return agent?.supportsMultiAccount && !disabled.has(id) ? [agent] : []
  })
  const current = targets.find(({ id }) => id === currentAgentId)
  return current ? [current] : targets
}

/** How a session goes on once another agent or account was picked for it. */
export type Continuation =
  | { kind: 'current' | 'new-session' }
  | { kind: 'same-conversation'; row: AccountChoice<ListedAgentAccount>; signInFirst: boolean }

export function resolveAccountSwitchContinuation(
  adapterId: string,
  current: string,
  picked: string,
  rows: readonly AccountChoice<ListedAgentAccount>[] | null,
): Continuation {
  if (picked === current) return { kind: 'current' }
  const pick = decodeAgentOption(picked)
  if (!rows || pick?.adapterId !== adapterId) return { kind: 'new-session' }
  const row = rows.find(({ account, accountId }) => accountId === pick.accountId || account.id === pick.accountId)
  if (row?.state === 'current') return { kind: 'current' }
  return row?.state === 'available' || row?.state === 'no-login'
    ? { kind: 'same-conversation', row, signInFirst: row.state === 'no-login' }
    : { kind: 'new-session' }
}
