import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'

export interface SshTarget {
  host: string
  user?: string
  port?: number
}

/** Where a person or a link wants to connect to. */
export type ConnectionTarget =
  | { kind: 'local' }
  | { kind: 'wsl'; distro: string }
  | ({ kind: 'ssh' } & SshTarget)
  /** A saved connection. */
  | { kind: 'id'; id: string }
  | { kind: 'unsupported'; raw: string }

const sshPrefix = 'ssh-remote+'
const wslPrefix = 'wsl+'

export function parseConnectionTarget(text: string): ConnectionTarget {
  const unsupported: ConnectionTarget = { kind: 'unsupported', raw: text }
  const target = text.trim().replace(/^([a-z][a-z\d-]*) /i, '$1+')
  const lower = target.toLowerCase()
  if (target === '') return unsupported
  if (lower === 'local') return { kind: 'local' }
  if (lower.startsWith(sshPrefix)) {
    const ssh = parseSshTarget(target.slice(sshPrefix.length).trim())
    return ssh ? { kind: 'ssh', ...ssh } : unsupported
  }
  if (lower.startsWith(wslPrefix)) {
    const distro = target.slice(wslPrefix.length).trim()
    return isSafeArgument(distro) ? { kind: 'wsl', distro } : unsupported
  }
  return target.includes('+') ? unsupported : { kind: 'id', id: target }
}

/** `user@host:port`, where the user may hold an `@`, or a host record in hexadecimal for names that this form can't hold. */
function parseSshTarget(text: string): SshTarget | null {
  if (readHexRecord(text)) return decodeHex(text)
  const { user, host, address, port } =
    /^(?:(?<user>.*)@)?(?:\[(?<address>[^\]]+)\]|(?<host>[^@:]+))(?::(?<port>\d+))?$/.exec(text)?.groups ?? {}
  return sshTarget({ host: address ?? host, user, port: port === undefined ? undefined : Number(port) })
}

/** Reads an SSH host record: `hostName`, `user` and `port` as JSON, written in hexadecimal. */
export function decodeHex(text: string): SshTarget | null {
  const record = readHexRecord(text)
  return record ? targetOfRecord(record) : null
}

function readHexRecord(text: string): JsonRecord | undefined {
  if (!/^(?:[\da-f]{2})+$/i.test(text)) return undefined
  return recordOf(parseJson(decodeUtf8(Uint8Array.fromHex(text)) ?? ''))
}

function targetOfRecord({ hostName, user, port }: JsonRecord): SshTarget | null {
  return sshTarget({
    host: textOf(hostName),
    user: textOf(user),
    port: Number.isInteger(port) ? (port as number) : undefined,
  })
}

function decodeUtf8(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return undefined
  }
}

function sshTarget({ host, user, port }: Partial<SshTarget>): SshTarget | null {
  if (host === undefined || !isSshName(host)) return null
  if (user !== undefined && !isSshName(user)) return null
  if (port !== undefined && (port < 1 || port > 65_535)) return null
  return { host, ...(user !== undefined && { user }), ...(port !== undefined && { port }) }
}

const isSshName = (name: string) => isSafeArgument(name) && !/\s/.test(name)

/** Names end up on a command line, where one that begins with a hyphen would be read as an option. */
function isSafeArgument(name: string): boolean {
  return name !== '' && !name.startsWith('-') && !/\p{Cc}/u.test(name)
}
