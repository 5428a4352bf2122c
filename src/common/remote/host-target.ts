/*
 * Reads an unknown value as a WSL or SSH host by passing it through the reader of saved
 * connections, then copies out only the members a target has; other types give undefined.
 */
import { recordOf } from '#common/json/read.ts'
import { isPort, readConnectionConfig } from './connection-config.ts'

/** A machine on which servers of ours run. The members are those of a saved connection. */
export type HostTarget =
  | { type: 'wsl'; wslDistro: string }
  | {
      type: 'ssh'
      sshHost: string
      sshUser?: string
      sshPort?: number
      sshIdentityFile?: string
      knownHostsPath?: string
    }

export function parseHostTarget(value: unknown): HostTarget | undefined {
  const fields = recordOf(value)
  const port = isPort(fields?.sshPort) ? fields.sshPort : null
  // The spread comes first, so the checked port and the fixed id and name replace whatever the
  // input holds under those keys.
  const config = readConnectionConfig({ ...fields, sshPort: port, id: 'target', name: '' })
  if (config?.type === 'wsl') return { type: 'wsl', wslDistro: config.wslDistro! }
  if (config?.type !== 'ssh') return undefined
  const { sshHost, sshUser, sshPort, sshIdentityFile, knownHostsPath } = config
  // Empty optional members are left out entirely, not set to undefined.
  return {
    type: 'ssh',
    sshHost: sshHost!,
    ...(sshUser && { sshUser }),
    ...(sshPort && { sshPort }),
    ...(sshIdentityFile && { sshIdentityFile }),
    ...(knownHostsPath && { knownHostsPath }),
  }
}
