/*
 * Removes one server folder from another machine and sorts the cleanup's report into removed, in
 * use or failed. A forced removal stops the server first, while an unforced one leaves it to the
 * cleanup to skip a server in use. When the cleanup itself rejects, so does this, and the caller
 * has to handle it.
 */
import type { DaemonUsage } from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HostServers } from './host-servers.ts'

/** A profile's server that is to go from another machine, with its folder. */
export interface ServerRemovalJob {
  key: string
  config: ConnectionConfig
  dirName: string
  password: string | undefined
}

/** `unforced` leaves a server that somebody uses. */
export type RemovalMode = 'forced' | 'unforced'

export type RemovalOutcome =
  | { status: 'removed' }
  | { status: 'in-use'; usage: DaemonUsage | null }
  | { status: 'failed'; message: string }

export interface RemovalPorts extends Pick<HostServers, 'stop' | 'runCleanup'> {
  log: Pick<ScopedLogger, 'warn'>
}

export async function removeProfileServer(
  { key, config, dirName, password }: ServerRemovalJob,
  mode: RemovalMode,
  { stop, runCleanup, log }: RemovalPorts,
): Promise<RemovalOutcome> {
  const isForced = mode === 'forced'
  if (isForced) {
    // A failed stop is only logged, since the forced uninstall is still worth trying.
    await stop(config, dirName, password).catch((err: unknown) =>
      log.warn('unable to stop a profile server', { key, err }),
    )
  }
  const options = { uninstall: true, forceUninstall: isForced, authorizedKeys: false }
  const { uninstall, usage, transportWarning } = await runCleanup(config, options, password, dirName)
  const status = uninstall?.status
  // A folder that is already gone counts as removed, so repeating a removal succeeds.
  if (status === 'ok' || status === 'not-found') return { status: 'removed' }
  if (status === 'skipped' && !isForced) return { status: 'in-use', usage: usage?.value ?? null }
  // A forced removal that was skipped also ends here, as does a report without an uninstall part.
  const message = uninstall?.warning ?? transportWarning ?? 'The server folder was not removed.'
  log.warn('unable to remove a profile server folder', { key, status, message })
  return { status: 'failed', message }
}
