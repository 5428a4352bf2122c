import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { scriptStart } from './discovery/agent-program.ts'
import type { AgentPrograms } from './discovery/program-lookup.ts'
import { programNotFound } from './program-not-found.ts'

/** How to start an agent's terminal program on this platform; undefined for an agent without one. */
export function resolveTerminalCommand(
  adapter: AgentAdapter,
  programs: Pick<AgentPrograms, 'resolve'>,
): { command: string; args: string[]; env?: Environment } | undefined {
  const { terminalCommand, pathBinaryName = terminalCommand } = adapter
  if (terminalCommand === undefined) return undefined
  const program = programs.resolve({ ...adapter, pathBinaryName })
  if (program)
    return { ...scriptStart(program.path, []), ...(Object.keys(program.env).length > 0 && { env: program.env }) }
  if (process.platform === 'win32') {
    // Windows looks for a bare name in the working folder first, and that is the repository.
    throw programNotFound(adapter)
  }
  return { command: terminalCommand, args: [] }
}
