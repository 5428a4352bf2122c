import { parseConnectionTarget } from '#common/records/connection-target.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { findSavedConnection } from './hosts/find-saved-connection.ts'

export interface DevRemote {
  /** The folder of the server that is used there, below `~/`; undefined for the usual one. */
  remoteRoot: string | undefined
  find(saved: readonly ConnectionConfig[]): ConnectionConfig | undefined
}

/**
 * `ORVANE_DEV_REMOTE` names the saved host on which a checkout opens its first window: `ssh-remote+HOST`, `wsl+NAME` or an
 * id. `ORVANE_DEV_REMOTE_ROOT=~/.orvane-dev-servers/NAME` gives the checkout a server of its own there.
 */
export function readDevRemote(env: NodeJS.ProcessEnv): DevRemote | null {
  const { ORVANE_DEV_REMOTE: name, ORVANE_DEV_REMOTE_ROOT: remoteRoot } = env
  if (!name) return null
  const target = parseConnectionTarget(name)
  return { remoteRoot: remoteRoot || undefined, find: (saved) => findSavedConnection(target, saved) }
}
