import type { ConnectionAddress } from '#common/remote/connection-config.ts'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'

/** Where a connection leads, such as `ada@box:2222`, or the name of a distribution. */
export function describeAddress({ type, sshHost, sshUser, sshPort, wslDistro }: ConnectionAddress): string {
  if (type === 'wsl') return wslDistro ?? ''
  const user = sshUser ? `${sshUser}@` : ''
  return `${user}${sshHost ?? ''}${sshPort && sshPort !== defaultSshPort ? `:${sshPort}` : ''}`
}

/** What people call a host that they gave no name. */
export const hostName = (config: ConnectionAddress & { name: string }): string => config.name || describeAddress(config)
