import { customAgentAdapterId, type CustomAgentServer } from '#common/agents/custom-agents.ts'
import type { AdapterMap, AgentAdapter, GetAdapterMap } from './agent-adapter.ts'

export interface AgentRegistryOptions {
  /** The built-in agents in the order in which they are shown. */
  builtIn?: readonly AgentAdapter[]
  /** The user's own agents as they are set now; the same list as long as nothing changed. */
  listCustomAgents: () => readonly (CustomAgentServer & Pick<AgentAdapter, 'closedEnv'>)[]
  /** Whether the command of a custom agent leads to a program. */
  isInstalled: (command: string) => boolean
}

/** The only place that knows the agents. Every service gets `getAdapterMap` and asks it anew each time. */
export function createAgentRegistry({ builtIn = [], listCustomAgents, isInstalled }: AgentRegistryOptions): {
  getAdapterMap: GetAdapterMap
} {
  let made: { from: readonly CustomAgentServer[]; map: AdapterMap } | undefined

  return {
    getAdapterMap() {
      const agents = listCustomAgents()
      if (made?.from !== agents) {
        const custom = agents.map((agent) => customAgentAdapter(agent, isInstalled))
        made = { from: agents, map: new Map([...builtIn, ...custom].map((adapter) => [adapter.id, adapter])) }
      }
      return made.map
    },
  }
}

function customAgentAdapter(
  { id, name, command, args, env, kind, closedEnv }: CustomAgentServer & Pick<AgentAdapter, 'closedEnv'>,
  isInstalled: (command: string) => boolean,
): AgentAdapter {
  return {
    id: customAgentAdapterId(id),
    name,
    command,
    args,
    env,
    ...(closedEnv && { closedEnv }),
    pathBinaryName: command,
    checkInstalled: () => isInstalled(command),
    checkInstalledAsync: async () => isInstalled(command),
    ...(kind === 'terminal' && {
      terminalCommand: command,
      terminalArgs: args,
      terminalEnv: env,
      getStrategy: () => 'terminal' as const,
    }),
  }
}
