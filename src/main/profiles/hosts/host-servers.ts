import type { HostTarget } from '#common/records/host-target.ts'

/** A connection to another machine, as the person saved it. */
export type SavedHost = HostTarget & { id: string; name: string }

export interface CleanupAnswer {
  uninstall?: { status: string; warning?: string }
  /** What uses the server, when that kept it from going. */
  usage?: { value: { agentSessions: readonly unknown[]; connectedClients: readonly unknown[] } | null }
  transportWarning?: string
}

/** What profiles need of the servers on other machines. */
export interface HostServers {
  /** Undefined for one that is not saved, or is no machine of that kind. */
  findConnection(connectionId: string): SavedHost | undefined
  /** Held only while this program runs. */
  passwordOf(target: HostTarget): string | undefined
  stop(config: SavedHost, dirName: string, password: string | undefined): Promise<void>
  runCleanup(
    config: SavedHost,
    options: { uninstall: boolean; forceUninstall: boolean; authorizedKeys: boolean },
    password: string | undefined,
    dirName: string,
  ): Promise<CleanupAnswer>
}
