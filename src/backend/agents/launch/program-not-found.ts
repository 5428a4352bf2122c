import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { AgentNotInstalledError } from './launch-errors.ts'

/** Says how to get the program: by the agent's first installer for this platform, where it has one. */
export function programNotFound({ id, name, installers }: AgentAdapter): AgentNotInstalledError {
  const command = installers?.[process.platform]?.[0]?.command
  const advice = command
    ? `Install it with "${command}", then try again.`
    : 'Install it, or choose its program in Settings > Agents.'
  return new AgentNotInstalledError(id, name, `${name} was not found on this computer. ${advice}`)
}
