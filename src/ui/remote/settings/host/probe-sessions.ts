/*
 * Turns the raw state of a usage query into the one state that the list of agent sessions has to
 * show. The checks run in a fixed order, so a query that nobody asked for is idle even if it holds
 * an error or data.
 */
import type { DaemonAgentSession, DaemonUsageProbe } from '#common/remote/cleanup-report.ts'

/** What is known of the agents on a host. */
export type ProbeSessionsState =
  | { state: 'idle' | 'loading' }
  | { state: 'failed'; message: string }
  | { state: 'empty'; warning?: string }
  | { state: 'sessions'; sessions: readonly DaemonAgentSession[]; warning?: string }

interface UsageQuery {
  isRequested: boolean
  error: Error | null
  data: DaemonUsageProbe | undefined
}

export function describeProbeSessions(
  { isRequested, error, data }: UsageQuery,
  genericFailure: string,
): ProbeSessionsState {
  if (!isRequested) return { state: 'idle' }
  if (error) return { state: 'failed', message: error.message || genericFailure }
  if (!data) return { state: 'loading' }
  const { usage, warning } = data
  // An answer without usage counts as a failure, and its warning is the best reason at hand. With
  // usage, the same warning only accompanies the result.
  if (!usage) return { state: 'failed', message: warning || genericFailure }
  const sessions = usage.agentSessions
  return {
    ...(sessions.length === 0 ? { state: 'empty' } : { state: 'sessions', sessions }),
    ...(warning && { warning }),
  }
}
