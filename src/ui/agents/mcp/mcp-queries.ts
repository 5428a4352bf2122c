import { queryOptions, useQueries, useQuery } from '@tanstack/react-query'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { inAccountOrder } from '#common/agents/account-switch.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { McpListing, McpServerAddress, McpTarget } from '#common/agents/mcp-servers.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { accountIdOf, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'

type Client = Pick<BackendClient, 'agent'>

export const mcpServersQuery = ({ agent }: Client, { adapterId, cwd, accountId = null }: McpTarget) =>
  queryOptions({
    queryKey: queryKeys.mcpServers(adapterId, cwd, accountId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listMcpServers(adapterId, cwd, accountId),
    staleTime: 5000,
  })

interface McpContext {
  adapterId: string | undefined
  /** Null for no folder; undefined while it isn't known. */
  cwd: string | null | undefined
  accountId: string | null
}

/** The MCP servers of an agent's configuration; null for an agent that has none to show. */
export const useMcpServers = ({ adapterId = '', cwd, accountId }: McpContext, enabled = true) =>
  useQuery({
    ...mcpServersQuery(useBackendClient(), { adapterId, cwd: cwd ?? null, accountId }),
    enabled: enabled && adapterId !== '' && cwd !== undefined,
  })

/** The tools of one server. The server itself is asked for them, so read them only while somebody looks. */
export const mcpToolsQuery = ({ agent }: Client, ref: McpServerAddress) =>
  queryOptions({
    queryKey: queryKeys.mcpTools(ref.adapterId, ref.cwd, ref.accountId ?? null, ref.scope, ref.name),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listMcpTools(ref),
    staleTime: 60_000,
  })

export const mcpAuthStatusQuery = ({ agent }: Client, { adapterId, cwd, accountId = null }: McpTarget) =>
  queryOptions({
    queryKey: queryKeys.mcpAuthStatus(adapterId, cwd, accountId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listMcpAuthStatus({ adapterId, cwd, accountId }),
    staleTime: 60_000,
  })

const isManaged = ({ enabled, installed }: AgentListEntry) => enabled && installed

export interface ListedMcp {
  adapterId: string
  agent: AgentListEntry
  /** Missing for an agent whose accounts Orvane doesn't know. */
  account: ListedAgentAccount | undefined
  accountId: string | null
  /** The agent has more than one account. */
  grouped: boolean
  listing: McpListing
}

/** The MCP servers of each agent and account for a folder, as far as they are known. Agents without any support are left out. */
export function useMcpListings(cwd: string | null): { listings: ListedMcp[]; loading: boolean } {
  const client = useBackendClient()
  const { isPending } = useQuery(agentsQuery(client))
  const { accounts, agents, orderOf } = useAgentAccounts()
  const places = agents.filter(isManaged).flatMap((agent) => {
    const { id: adapterId } = agent
    const ofAgent = accounts.filter(({ baseAdapterId }) => baseAdapterId === adapterId)
    const shown = ofAgent.length > 0 ? inAccountOrder(ofAgent, orderOf(adapterId)) : [undefined]
    const grouped = shown.length > 1
    return shown.map((account) => ({
      adapterId,
      agent,
      account,
      accountId: account ? accountIdOf(account) : null,
      grouped,
    }))
  })
  const answers = useQueries({
    queries: places.map(({ adapterId, accountId }) => ({
      ...mcpServersQuery(client, { adapterId, cwd, accountId }),
      staleTime: 0,
    })),
  })
  return {
    listings: places.flatMap((place, index) => {
      const listing = answers[index]?.data
      return listing ? [{ ...place, listing }] : []
    }),
    loading: isPending || answers.some((answer) => answer.isPending),
  }
}

/** The agents whose MCP servers can be shown for a folder. */
export function useAgentsWithMcp(cwd: string | null): { agents: AgentListEntry[]; loading: boolean } {
  const client = useBackendClient()
  const { data = [], isPending } = useQuery(agentsQuery(client))
  const managed = data.filter(isManaged)
  const answers = useQueries({
    queries: managed.map(({ id }) => ({ ...mcpServersQuery(client, { adapterId: id, cwd }), staleTime: 0 })),
  })
  return {
    agents: managed.filter((_, index) => answers[index]?.data),
    loading: isPending || answers.some((answer) => answer.isPending),
  }
}
