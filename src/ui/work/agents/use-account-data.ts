import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { accountSwitchChoices, type AccountChoice, type AgentAccount } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { parseJson } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { agentSettingKey, type AgentSettingName } from '#contract/settings/agent-keys.ts'
import { settings } from '#contract/settings/values.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { findSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { agentAccountsQuery } from './adapter-queries.ts'

export type AccountRow = AccountChoice<ListedAgentAccount>

/** The id that requests use for an account: null for the login of the agent's own program. */
export const accountIdOf = ({ id, isCli }: Pick<ListedAgentAccount, 'id' | 'isCli'>): string | null =>
  isCli ? null : id

/** Sorts accounts in the person's own order. Accounts without a place in it come last. */
export function sortAccounts(
  accounts: readonly ListedAgentAccount[],
  order: readonly (string | null)[],
): ListedAgentAccount[] {
  const placeOf = (account: ListedAgentAccount) => {
    const index = order.indexOf(accountIdOf(account))
    return index === -1 ? order.length : index
  }
  return accounts.toSorted((one, other) => placeOf(one) - placeOf(other))
}

type NamedAccount = Pick<ListedAgentAccount, 'label' | 'login'> & {
  /** The name that the person gave the account. */
  givenName?: string
}

/** The account's name for the person: their own, else its login, else its label. */
export const accountPlainName = ({ givenName, label, login }: NamedAccount): string => givenName ?? login ?? label

const none: readonly never[] = []
const { key: modeForAllKey } = settings['agents.default-mode']

/** Adds the account's label. An account without a name or login is called by its agent's name. */
export function withLabel<Account extends AgentAccount>(account: Account, agentName: string): Account & NamedAccount {
  const { isCli, label } = account
  const isNamed = !isCli && label.trim() !== '' && label !== agentName
  return { ...account, label: label || agentName, ...(isNamed && { givenName: label }) }
}

const withLabels = (accounts: readonly ListedAgentAccount[], agents: readonly AgentListEntry[]) =>
  accounts.map((account) => {
    const { baseAdapterId } = account
    return withLabel(account, agents.find(({ id }) => id === baseAdapterId)?.name ?? baseAdapterId)
  })

/** The agents and their accounts, as the person has ordered them. */
export function useAgentAccounts() {
  const client = useBackendClient()
  const { data: listed = none, isSuccess: areAccountsKnown } = useQuery(agentAccountsQuery(client))
  const { data: agents = none } = useQuery(agentsQuery(client))
  const accounts = useMemo(() => withLabels(listed, agents), [listed, agents])
  const { data: stored = none } = useQuery(settingsQuery(client))
  const valueOf = (key: string) => parseJson(findSettingText(stored, key) ?? 'null')
  const settingOf = (adapterId: string, name: AgentSettingName) => valueOf(agentSettingKey(adapterId, name))
  const find = (adapterId: string, accountId: string | null) =>
    accounts.find((account) => account.baseAdapterId === adapterId && accountIdOf(account) === accountId)
  return {
    accounts,
    areAccountsKnown,
    agents,
    find,
    orderOf: (adapterId: string): readonly (string | null)[] => {
      const order = settingOf(adapterId, 'limitFallbackAccounts')
      const wantedFirst = Array.isArray(order) ? order.filter(isTextOrNull) : none
      // The setting names the program's own login by its id in the list of accounts, which is null everywhere else.
      return wantedFirst.map((wanted) => (accounts.some(({ id, isCli }) => isCli && id === wanted) ? null : wanted))
    },
    /**
     * Whether new sessions of the agent run as a chat or in a terminal: the agent's own setting, else the one for all
     * agents, else what suits the agent best.
     */
    strategyOf: (adapterId: string): SessionStrategy => {
      const terminal = agents.find(({ id }) => id === adapterId)?.terminal
      const chosen = [settingOf(adapterId, 'strategy'), valueOf(modeForAllKey)]
      const offered = chosen.flatMap((each) => terminal?.strategies.find((strategy) => strategy === each) ?? [])
      return offered[0] ?? terminal?.defaultStrategy ?? 'acp'
    },
    /** Undefined for an account that is gone. */
    nameOf: (adapterId: string, accountId: string | null): string | undefined => {
      const account = find(adapterId, accountId)
      return account && accountPlainName(account)
    },
  }
}

type AccountRowsOptions = { externalTakeover?: boolean | undefined }

/**
 * Answers a function that lists the accounts with which a session can continue its conversation; null when there is
 * nothing to choose.
 */
export function useAccountRowsOf() {
  const { accounts, agents, orderOf } = useAgentAccounts()
  return (
    { adapterId, accountId, external }: SessionRecord,
    { externalTakeover = false }: AccountRowsOptions = {},
  ): readonly AccountRow[] | null =>
    accountSwitchChoices({
      session: { adapterId, accountId, external: external === true && !externalTakeover },
      adapter: agents.find(({ id }) => id === adapterId) ?? {},
      accounts,
      order: orderOf(adapterId),
    })
}

export const useAccountRows = (session: SessionRecord, options?: AccountRowsOptions) =>
  useAccountRowsOf()(session, options)
