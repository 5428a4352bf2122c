import type { AgentExit } from '../agent/agent-process.ts'
import type { SessionFailure } from '../session-callbacks.ts'

/** What an agent did while it was being stopped. */
export interface HeldDuringStop {
  exit?: AgentExit
  disconnect?: Error
  promptError?: { error: SessionFailure; recovered: boolean }
}
