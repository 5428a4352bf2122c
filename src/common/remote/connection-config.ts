import { isPositiveInteger } from '#common/json/checks.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { taskGroupColors } from '#common/tasks/organising.ts'
import { connectionKinds, isConnectionType, type ConnectionType } from './connection-kinds.ts'

export type AccentColor = (typeof taskGroupColors)[number]

/** One place where a back end can run for a window, as the person saved it. */
export interface ConnectionConfig {
  /** Names the connection, its files and its lines in the configuration of SSH, see `isConnectionId`. */
  id: string
  /** May be empty. */
  name: string
  type: ConnectionType
  sshHost?: string
  sshUser?: string
  /** Absent means 22. */
  sshPort?: number
  /** A `Host` of the person's own SSH configuration that leads to this host. */
  sshAlias?: string
  sshIdentityFile?: string
  /** The connection's own file of host keys; with it, no other key is accepted. */
  knownHostsPath?: string
  wslDistro?: string
  /** Supplied by the system: the person can't edit it. */
  builtin?: boolean
  accent?: AccentColor
  notificationsMuted?: boolean
}

/** Where a connection leads, whatever it is called. */
export type ConnectionAddress = Omit<ConnectionConfig, 'id' | 'name'>

/** How a person marks a host. Null clears the colour. */
export interface ConnectionDisplayPatch {
  accent?: AccentColor | null
  notificationsMuted?: boolean
}

const maxPort = 65_535
const textFields = ['sshHost', 'sshUser', 'sshAlias', 'sshIdentityFile', 'knownHostsPath', 'wslDistro'] as const
const pathFields: readonly string[] = ['sshIdentityFile', 'knownHostsPath'] satisfies (keyof ConnectionConfig)[]

export const isAccentColor = (value: unknown): value is AccentColor => taskGroupColors.some((color) => color === value)

export const isPort = (value: unknown): value is number => isPositiveInteger(value) && value <= maxPort

export const isConnectionId = (id: string): boolean => /^[\w-]+$/.test(id)

/** Takes what a page sent. The message of its error is shown to the person. */
export function parseConnectionConfig(value: unknown): ConnectionConfig {
  if (!isRecord(value)) throw new Error('Invalid connection config.')
  const { id, name, type, sshPort, builtin, accent, notificationsMuted } = value
  if (typeof id !== 'string' || id === '') throw new Error('Connection id is required.')
  if (!isConnectionId(id)) throw new Error('Connection id can only hold letters, digits, "-" and "_".')
  if (typeof name !== 'string') throw new Error('Connection name is required.')
  if (!isConnectionType(type)) throw new Error('Unknown connection type.')
  if (sshPort != null && typeof sshPort !== 'number') throw new Error('SSH port must be a number.')
  if (builtin != null && typeof builtin !== 'boolean') throw new Error('Invalid connection config.')

  const config: ConnectionConfig = {
    id,
    name,
    type,
    ...readTextFields(value),
    ...(sshPort != null && { sshPort }),
    ...(builtin != null && { builtin }),
    ...(isAccentColor(accent) && { accent }),
    ...(typeof notificationsMuted === 'boolean' && { notificationsMuted }),
  }
  const problem = connectionConfigProblem(config)
  if (problem) throw new Error(problem)
  return config
}

/** The value as a connection; undefined when it breaks the rules of `parseConnectionConfig`. */
export function readConnectionConfig(value: unknown): ConnectionConfig | undefined {
  try {
    return parseConnectionConfig(value)
  } catch {
    return undefined
  }
}

function readTextFields(value: JsonRecord): Partial<Record<(typeof textFields)[number], string>> {
  return Object.fromEntries(
    textFields.flatMap((field) => {
      const text = value[field]
      if (text == null) return []
      // Paths become lines of the configuration of SSH.
      if (typeof text !== 'string' || (pathFields.includes(field) && /\p{Cc}/u.test(text)))
        throw new Error(`Invalid connection field '${field}'.`)
      return [[field, text]]
    }),
  )
}

/** The first rule that the connection breaks, in words for the person. */
export function connectionConfigProblem(config: ConnectionAddress): string | undefined {
  const { type, sshHost, sshUser, sshAlias, sshPort, wslDistro } = config
  if (type === 'wsl') return wslDistro?.trim() ? undefined : 'WSL distro is required.'
  if (type !== 'ssh') return undefined
  if (!sshHost?.trim()) return 'SSH host is required.'
  const names = [
    ['SSH host', sshHost, forbiddenInHost],
    ['SSH user', sshUser, forbiddenInName],
    ['SSH alias', sshAlias, forbiddenInName],
  ] as const
  for (const [label, text = '', forbidden] of names) {
    // SSH would read it as an option, which can name a program to run.
    if (text.trim().startsWith('-')) return `${label} cannot start with "-".`
    if (forbidden.test(text)) return `${label} cannot contain quotes, & | < > ^ % !, or control characters.`
  }
  if (sshPort !== undefined && !isPort(sshPort)) return `SSH port must be between 1 and ${maxPort}.`
  return undefined
}

/**
 * A person's SSH configuration may put these names into a command of its own, where a shell reads them. In a host, `%`
 * stands before the network interface of an IPv6 address.
 */
const forbiddenInName = /["'`&|<>^%!$;(){}]|\p{Cc}/u
const forbiddenInHost = /["'`&|<>^!$;(){}\\\s]|\p{Cc}/u

/** Two connections with the same key reach the same server. Nothing for one that names no machine. */
export const serverKey = (target: ConnectionAddress): string | undefined =>
  connectionKinds[target.type].serverKey(target)
