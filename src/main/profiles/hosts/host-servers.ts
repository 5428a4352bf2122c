import type { ConnectionConfig, HostTarget } from '#common/records/host-target.ts'

export interface CleanupAnswer {
  uninstall?: { status: string; warning?: string }
  /** What uses the server, when that kept it from going. */
  usage?: { value: { agentSessions: readonly unknown[]; connectedClients: readonly unknown[] } | null }
  transportWarning?: string
}

/** What profiles need of the servers on other machines. */
export interface HostServers {
  /** Undefined for one that is not saved, or is no machine of that kind. */
  findConnection(connectionId: string): ConnectionConfig | undefined
  /** Held only while this program runs. */
  passwordOf(target: HostTarget): string | undefined
  stop(config: ConnectionConfig, dirName: string, password: string | undefined): Promise<void>
  runCleanup(
    config: ConnectionConfig,
    options: { uninstall: boolean; forceUninstall: boolean; authorizedKeys: boolean },
    password: string | undefined,
    dirName: string,
  ): Promise<CleanupAnswer>
}
