export interface CleanupOptions {
  /** Takes the connection's own key out of the host's `authorized_keys`. */
  authorizedKeys: boolean
  /** Removes the server's folder. */
  uninstall: boolean
  /** Removes the folder even while somebody uses the server. */
  forceUninstall: boolean
}

export interface CleanupOutcome {
  status: 'ok' | 'not-found' | 'skipped' | 'failed'
  /** What went wrong, in words for the person. */
  warning?: string
}

/** What a server says that it runs, and for whom. */
export interface DaemonUsage {
  agentSessions: readonly DaemonAgentSession[]
  /** The clients that are connected, without the one that asks. */
  connectedClients: readonly DaemonClient[]
  /** What runs in terminals and would end with the server. Absent when there is nothing, and from older servers. */
  busyTerminals?: readonly string[]
}

export interface DaemonAgentSession {
  id: string
  label: string
  adapterName: string
  worktreePath: string
  /** When the session was made, in milliseconds. */
  createdAt: number
  taskId?: string
  /** Has nothing to do: nothing is cut off when it ends. Never said by older servers. */
  isResting?: true
}

export const listWorkingSessions = ({ agentSessions }: Pick<DaemonUsage, 'agentSessions'>) =>
  agentSessions.filter(({ isResting }) => !isResting)

export interface DaemonClient {
  id: string
  label: string
}

export interface DaemonUsageProbe {
  /** Null when the server doesn't run, or can't be asked. */
  usage: DaemonUsage | null
  /** The server runs and gave no answer, so somebody may use it. */
  isUnanswered?: true
  warning?: string
}

/** What Orvane puts on a host: its programs, the tasks and conversations, what runs for them, and the key of this computer. */
export const hostParts = ['server', 'data', 'processes', 'key'] as const
export type HostPart = (typeof hostParts)[number]
export type HostPartState = 'there' | 'gone' | 'unknown'

/** How a host was found after the last step. Only from this does anybody say what is left there. */
export type HostRemains = Readonly<Record<HostPart, HostPartState>>

export const unknownRemains: HostRemains = { server: 'unknown', data: 'unknown', processes: 'unknown', key: 'unknown' }

/** The outcome of each step that ran. Empty when nothing was asked for, or the connection has no host to clean. */
export interface CleanupRunResult {
  authorizedKeys?: CleanupOutcome
  usage?: { value: DaemonUsage | null; warning?: string }
  uninstall?: CleanupOutcome
  /** Why no step reported. */
  transportWarning?: string
  /** Absent when no step ran. */
  remains?: HostRemains
}

/** What taking back a key came to. */
export interface KeyUndoReport {
  authorizedKeys?: CleanupOutcome
  localKey?: CleanupOutcome
}

/** What a removal cleaned up on the host, and on this computer. */
export interface RemovalReport extends CleanupRunResult, KeyUndoReport {
  /** False while something is on the host that was to go: the connection stays, with its key, to try again. */
  isRemoved: boolean
  remains: HostRemains
  knownHosts?: CleanupOutcome
}
