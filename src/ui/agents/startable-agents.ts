import { useQuery } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

const listEnabled = (agents: readonly AgentListEntry[]) => agents.filter(({ enabled }) => enabled)

/** The agents that the person hasn't switched off, whether or not their programs are there. */
export const useEnabledAgents = () => useQuery({ ...agentsQuery(useBackendClient()), select: listEnabled })

/**
 * Whether a session can be started with this agent. An agent that the person added counts even when its program seems
 * gone: its session says what is wrong. Others count while the search for programs still runs, because the start waits
 * for that.
 */
export const isStartable = ({ id, installed, isSought }: Pick<AgentListEntry, 'id' | 'installed' | 'isSought'>) =>
  installed || isSought === true || id.startsWith('custom:')
