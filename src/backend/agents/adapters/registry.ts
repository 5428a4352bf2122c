import { customAgentAdapterId, type CustomAgentServer } from '#common/agents/custom-agents.ts'
import type { AdapterMap, AgentAdapter, GetAdapterMap } from './agent-adapter.ts'

export interface AgentRegistryOptions {
  /** In the order in which they are shown. */
  builtIn?: readonly AgentAdapter[]
  /** The user's own agents as they are set at this moment. */
  listCustomAgents: () => readonly CustomAgentServer[]
  /** Whether a command of theirs leads to a program. */
  isInstalled: (command: string) => boolean
}

/** The one way to the agents. Every service is handed `getAdapterMap` and asks it anew each time. */
export function createAgentRegistry({ builtIn = [], listCustomAgents, isInstalled }: AgentRegistryOptions): {
  getAdapterMap: GetAdapterMap
} {
  return {
    getAdapterMap(): AdapterMap {
      const custom = listCustomAgents().map((agent) => customAgentAdapter(agent, isInstalled))
      return new Map([...builtIn, ...custom].map((adapter) => [adapter.id, adapter]))
    },
  }
}

function customAgentAdapter(
  { id, name, command, args, env, kind }: CustomAgentServer,
  isInstalled: (command: string) => boolean,
): AgentAdapter {
  return {
    id: customAgentAdapterId(id),
    name,
    command,
    args,
    env,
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
