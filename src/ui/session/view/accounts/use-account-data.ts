import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { accountSwitchChoices, type AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { parseJson } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { agentSettingKey, type AgentSettingName } from '#contract/settings/agent-keys.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { findSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { agentAccountsQuery } from '#ui/session/data/adapter-queries.ts'

export type AccountRow = AccountChoice<ListedAgentAccount>

/** Null for the login of the agent's own program. */
export const accountIdOf = ({ id, isCli }: Pick<ListedAgentAccount, 'id' | 'isCli'>): string | null =>
  isCli ? null : id

type NamedAccount = Pick<ListedAgentAccount, 'label' | 'login'> & {
  /** The name that somebody has given it. */
  givenName?: string
}

/** As the person knows it. */
export const accountPlainName = ({ givenName, label, login }: NamedAccount): string => givenName ?? login ?? label

const none: readonly never[] = []
const strategies: readonly SessionStrategy[] = ['acp', 'terminal']

/** An account that nobody has named or signed in goes by its agent's name. */
const withLabels = (accounts: readonly ListedAgentAccount[], agents: readonly AgentListEntry[]) =>
  accounts.map((account) => {
    const { baseAdapterId, isCli, label } = account
    const agentName = agents.find(({ id }) => id === baseAdapterId)?.name ?? baseAdapterId
    const isNamed = !isCli && label.trim() !== '' && label !== agentName
    return { ...account, label: label || agentName, ...(isNamed && { givenName: label }) }
  })

/** The agents and their accounts, as the person has ordered them. */
export function useAgentAccounts() {
  const client = useBackendClient()
  const { data: listed = none } = useQuery(agentAccountsQuery(client))
  const { data: agents = none } = useQuery(agentsQuery(client))
  const accounts = useMemo(() => withLabels(listed, agents), [listed, agents])
  const { data: settings = none } = useQuery(settingsQuery(client))
  const settingOf = (adapterId: string, name: AgentSettingName) =>
    parseJson(findSettingText(settings, agentSettingKey(adapterId, name)) ?? 'null')
  const find = (adapterId: string, accountId: string | null) =>
    accounts.find((account) => account.baseAdapterId === adapterId && accountIdOf(account) === accountId)
  return {
    accounts,
    agents,
    find,
    orderOf: (adapterId: string): readonly (string | null)[] => {
      const stored = settingOf(adapterId, 'limitFallbackAccounts')
      const listed = Array.isArray(stored) ? stored.filter(isTextOrNull) : none
      // The program's own login is stored by the id that it is listed with.
      return listed.map((wanted) => (accounts.some(({ id, isCli }) => isCli && id === wanted) ? null : wanted))
    },
    /** How the person wants sessions of the agent to run; nothing where the agent has the say. */
    strategyOf: (adapterId: string): SessionStrategy | undefined =>
      strategies.find((strategy) => strategy === settingOf(adapterId, 'strategy')),
    /** Nothing for an account that is gone. */
    nameOf: (adapterId: string, accountId: string | null): string | undefined => {
      const account = find(adapterId, accountId)
      return account && accountPlainName(account)
    },
  }
}

type AccountRowsOptions = { externalTakeover?: boolean | undefined }

/** For any session, the accounts as which it could go on with its conversation; null when there is nothing to choose. */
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
