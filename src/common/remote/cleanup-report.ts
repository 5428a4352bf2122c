export interface CleanupOptions {
  /** Takes the connection's own key out of the host's `authorized_keys`. */
  authorizedKeys: boolean
  /** Removes the server's folder. */
  uninstall: boolean
  /** Even while somebody uses the server. */
  forceUninstall: boolean
}

export interface CleanupOutcome {
  status: 'ok' | 'not-found' | 'skipped' | 'failed'
  /** For the person. */
  warning?: string
}

/** What a server says that it runs, and for whom. */
export interface DaemonUsage {
  agentSessions: readonly DaemonAgentSession[]
  /** Without the one that asks. */
  connectedClients: readonly DaemonClient[]
  /** What runs in terminals and would end with the server. Absent when there is nothing, and from older servers. */
  busyTerminals?: readonly string[]
}

export interface DaemonAgentSession {
  id: string
  label: string
  adapterName: string
  worktreePath: string
  /** In milliseconds. */
  createdAt: number
  taskId?: string
}

export interface DaemonClient {
  id: string
  label: string
}

export interface DaemonUsageProbe {
  /** Null when the server doesn't run, or can't be asked. */
  usage: DaemonUsage | null
  /** It runs and gave no answer, so somebody may use it. */
  isUnanswered?: true
  warning?: string
}

/** Of each step that ran. Empty when nothing was asked for, or the connection has no host to clean. */
export interface CleanupRunResult {
  authorizedKeys?: CleanupOutcome
  usage?: { value: DaemonUsage | null; warning?: string }
  uninstall?: CleanupOutcome
  /** Why no step reported. */
  transportWarning?: string
}

/** Of a removal: what was cleaned up on the host, and on this computer. */
export interface RemovalReport extends CleanupRunResult {
  knownHosts?: CleanupOutcome
  localKey?: CleanupOutcome
}
