/*
 * Keeps the choice of the agent and account whose MCP servers are shown, and draws the row that
 * changes it. The choice lives in two stored values at module level, so code outside this row can
 * set it too, through pickMcpAgent. The selection hook holds the stored ids against the agents and
 * accounts that are there now and falls back to the first ones. The row shows that result and
 * writes a new pick to the same two values.
 */
import { inAccountOrder } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { accountIdOf, accountPlainName, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { buildAgentAccountOptions, decodeAgentOption, encodeAgentOption } from '#ui/work/agents/agent-options.ts'
import { AgentPicker } from '../settings/agent-picker.tsx'
import { SettingRow } from '../settings/settings-parts.tsx'
import { useAgentsWithMcp } from './mcp-queries.ts'

/**
 * Anything stored that isn't text reads as null, which means that nothing was chosen.
 */
const textOrNull = (stored: unknown) => (typeof stored === 'string' ? stored : null)
const storedAgent = createStoredValue('mcpAgent', textOrNull)
/** The account whose MCP servers are shown; empty for the agent's own login. */
const storedAccount = createStoredValue('mcpAccount', textOrNull)

/** Remembers whose MCP servers are looked at. Without an account, it is the agent's first one. */
export function pickMcpAgent(adapterId: string, accountKey?: string | null): void {
  storedAgent.update(() => adapterId)
  // Three cases are kept apart: a left-out account is stored as null and leads to the first one,
  // null is stored as empty text for the agent's own login, and an id is stored as it is.
  storedAccount.update(() => (accountKey === undefined ? null : (accountKey ?? '')))
}

export interface McpSelection {
  agents: readonly AgentListEntry[]
  loading: boolean
  adapter: AgentListEntry | undefined
  /** The accounts of the chosen agent. */
  accounts: readonly ListedAgentAccount[]
  account: ListedAgentAccount | undefined
  /**
   * Null both when no account is listed and when the chosen one has no id of its own.
   */
  accountId: string | null
  pick: typeof pickMcpAgent
}

/** Whose MCP servers are shown: the agent and account that were looked at last. */
export function useMcpSelection(cwd: string | null): McpSelection {
  const { agents, loading } = useAgentsWithMcp(cwd)
  const { accounts: all, orderOf } = useAgentAccounts()
  const agentId = usePageValue(storedAgent)
  const accountKey = usePageValue(storedAccount)
  // While agents are still loading, a stored agent that isn't found yet gives undefined, so the
  // first one doesn't show up briefly in its place. After that, an unknown id falls back to the
  // first agent, or to undefined if there is none.
  const adapter = agents.find(({ id }) => id === agentId) ?? (loading ? undefined : agents[0])
  const ofAgent = all.filter(({ baseAdapterId }) => baseAdapterId === adapter?.id)
  const accounts = adapter ? inAccountOrder(ofAgent, orderOf(adapter.id)) : []
  // An account without an id compares as empty text, the form in which pickMcpAgent stores the own
  // login. A null key matches no account, and neither does the id of one that is gone, so both end
  // at the first in order.
  const account = accounts.find((each) => (accountIdOf(each) ?? '') === accountKey) ?? accounts[0]
  return {
    agents,
    loading,
    adapter,
    accounts,
    account,
    accountId: account ? accountIdOf(account) : null,
    pick: pickMcpAgent,
  }
}

/** An agent, with its account where it has several. */
export function selectedAgentLabel(
  agentId: string | undefined,
  accountId: string | null,
  { agents, accounts }: { agents: readonly AgentListEntry[]; accounts: readonly ListedAgentAccount[] },
): string {
  if (!agentId) return ''
  // An agent that isn't in the list goes by its id.
  const name = agents.find(({ id }) => id === agentId)?.name ?? agentId
  const ofAgent = accounts.filter(({ baseAdapterId }) => baseAdapterId === agentId)
  const account = ofAgent.find((each) => accountIdOf(each) === accountId)
  // With two accounts, an agent "Alpha" reads "Alpha, CLI" for its CLI login. With one account it
  // is just "Alpha".
  const label = account && (account.isCli ? 'CLI' : accountPlainName(account))
  // An account that nobody has named or signed in goes by its agent's name.
  return ofAgent.length > 1 && label && label !== name ? `${name}, ${label}` : name
}

/** Chooses the agent and account whose MCP servers are shown. */
export function McpAgentRow({ selection }: { selection: McpSelection }) {
  const t = useTranslation()
  const { accounts } = useAgentAccounts()
  const { accountId, adapter, agents, pick } = selection
  if (!adapter) return null
  const byAgent = agents.map((agent) =>
    buildAgentAccountOptions({
      agent,
      accounts: accounts.filter(({ baseAdapterId }) => baseAdapterId === agent.id),
      loginLabel: accountPlainName,
    }),
  )
  return (
    <SettingRow label={t('composer.settings.agent')}>
      <AgentPicker
        choice={{
          group: {
            id: 'mcp-agent',
            label: t('composer.settings.agent'),
            options: byAgent.flat(),
            selected: encodeAgentOption({ adapterId: adapter.id, accountId }),
            selectedLabel: selectedAgentLabel(adapter.id, accountId, { agents, accounts }),
            // Does nothing because picks are handled in onPick below.
            onSelect() {},
          },
          byAgent,
          continuationOf: () => ({ kind: 'current' }),
          onPick({ value }) {
            // A value that can't be decoded leaves the selection as it was.
            const chosen = decodeAgentOption(value)
            if (chosen) pick(chosen.adapterId, chosen.accountId)
          },
        }}
      />
    </SettingRow>
  )
}
