/*
 * Tells whether a session's agent process is there and since when, going by the child process if
 * there is one and otherwise by the orbiter binding.
 */
import type { ChatSession } from '../state.ts'

export function hasAgentProcess({ agentProcess, orbiterBinding, orbiterAgentExited }: ChatSession): boolean {
  return agentProcess ? !agentProcess.hasExited : orbiterBinding !== undefined && !orbiterAgentExited
}

/** When the agent's process was started, in milliseconds. */
export function agentProcessStartedAt({ agentProcess, orbiterBinding }: ChatSession): number | undefined {
  return agentProcess?.startedAt ?? (orbiterBinding && Date.parse(orbiterBinding.record.createdAt))
}

/** Whether the agent's process is still there. */
export function probeAgent(session: ChatSession): 'alive' | 'dead' | 'unknown' {
  if (session.agentProcess || session.orbiterAgentExited) return hasAgentProcess(session) ? 'alive' : 'dead'
  // With neither a child nor a reported exit, a ledger that isn't live proves no death.
  return session.transport.ledger?.live ? 'alive' : 'unknown'
}
