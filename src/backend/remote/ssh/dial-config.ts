import type { ConnectionConfig } from '#common/remote/connection-config.ts'

/** A connection together with how ssh is to dial it. */
export interface DialConfig extends ConnectionConfig {
  /** An alias of the person's SSH configuration, dialled in place of the address. */
  sshDialHost?: string
  /** Whether the alias goes through another host or a program. */
  sshDialProxied?: boolean
}

/** The destination for ssh. On a command line it must stand behind `--`. */
export function sshDestination({ sshDialHost, sshHost, sshUser }: DialConfig): string {
  const host = sshDialHost ?? requireSshHost({ sshHost })
  return sshUser ? `${sshUser}@${host}` : host
}

export function requireSshHost({ sshHost }: Pick<ConnectionConfig, 'sshHost'>): string {
  if (!sshHost) throw new Error('SSH connection config missing `sshHost`')
  return sshHost
}
