import type { AgentListEntry } from '#common/agents/agent-list.ts'

export { isStartable, useEnabledAgents as useAgents } from '#ui/agents/startable-agents.ts'

/** These pages show chats, so an agent that can chat does, whatever its own default. */
export const launchOf = ({ id, terminal }: AgentListEntry) => ({
  adapterId: id,
  ...(terminal?.strategies.includes('acp') && { strategy: 'acp' as const }),
})
