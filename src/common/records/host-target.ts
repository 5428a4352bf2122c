import { recordOf, textOf } from '#common/json/read.ts'
import { isPositiveInteger } from '#common/json/checks.ts'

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

/** A connection to another machine, as the person saved it. */
export type ConnectionConfig = HostTarget & { id: string; name: string }

const defaultSshPort = 22

export function parseConnectionConfig(value: unknown): ConnectionConfig | undefined {
  const { id, name } = recordOf(value) ?? {}
  const target = parseHostTarget(value)
  return target && textOf(id) && textOf(name) ? { id: String(id), name: String(name), ...target } : undefined
}

export function parseHostTarget(value: unknown): HostTarget | undefined {
  const { type, ...fields } = recordOf(value) ?? {}
  const [wslDistro, sshHost] = [textOf(fields.wslDistro), textOf(fields.sshHost)]
  if (type === 'wsl') return wslDistro ? { type, wslDistro } : undefined
  if (type !== 'ssh' || !sshHost) return undefined
  const [sshUser, sshIdentityFile] = [textOf(fields.sshUser), textOf(fields.sshIdentityFile)]
  const knownHostsPath = textOf(fields.knownHostsPath)
  return {
    type,
    sshHost,
    ...(sshUser && { sshUser }),
    ...(isPositiveInteger(fields.sshPort) && { sshPort: fields.sshPort }),
    ...(sshIdentityFile && { sshIdentityFile }),
    ...(knownHostsPath && { knownHostsPath }),
  }
}

/** Two connections with the same key reach the same server. Nothing for what is no such machine. */
export function serverKey(target: unknown): string | undefined {
  const host = parseHostTarget(target)
  if (!host) return undefined
  if (host.type === 'wsl') return `wsl:${host.wslDistro.toLowerCase()}`
  return `ssh:${host.sshHost.toLowerCase()}|${host.sshUser ?? ''}|${host.sshPort ?? defaultSshPort}`
}
