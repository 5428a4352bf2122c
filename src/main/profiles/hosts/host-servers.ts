import type { CleanupOptions, CleanupRunResult } from '#common/remote/cleanup-report.ts'
import type { ConnectionAddress, ConnectionConfig } from '#common/remote/connection-config.ts'

/** What profiles need of the servers on other machines. */
export interface HostServers {
  /** Undefined for one that is not saved, or is no machine of that kind. */
  findConnection(connectionId: string): ConnectionConfig | undefined
  /** Held only while this program runs. */
  passwordOf(target: ConnectionAddress): string | undefined
  stop(config: ConnectionConfig, dirName: string, password: string | undefined): Promise<void>
  runCleanup(
    config: ConnectionConfig,
    options: CleanupOptions,
    password: string | undefined,
    dirName: string,
  ): Promise<CleanupRunResult>
}
