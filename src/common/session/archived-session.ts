import type { LaunchOverrides } from './start-request.ts'
import type { SessionStrategy } from './state.ts'

/** An archived session that can be restored. */
export interface ArchivedSession {
  sessionId: string
  adapterId: string
  label: string
  /** The agent's id of the conversation. */
  handle: string
  lastActiveAt: string
  archivedAt?: string
  /** How the session came to be. */
  origin?: string
  worktreePath: string
  taskId: string | null
  accountId: string | null
  strategy: SessionStrategy
  overrides?: LaunchOverrides
  /** The session's last process may still run. */
  stopUnconfirmed?: true
}
