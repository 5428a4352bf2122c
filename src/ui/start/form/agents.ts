import { useQuery } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'

const listEnabled = (agents: readonly AgentListEntry[]) => agents.filter(({ enabled }) => enabled)

export const useAgents = () => useQuery({ ...agentsQuery(useBackendClient()), select: listEnabled })

/** An agent of the person's own is started even when its program seems gone: its session says what is wrong. */
export const isStartable = ({ id, installed }: AgentListEntry): boolean => installed || id.startsWith('custom:')

/** These pages show chats, so an agent that can chat does, whatever its own default. */
export const launchOf = ({ id, terminal }: AgentListEntry) => ({
  adapterId: id,
  ...(terminal?.strategies.includes('acp') && { strategy: 'acp' as const }),
})
