import { chmod, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isConnectionId } from '#common/remote/connection-config.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'

export interface KnownHostsFile {
  /** Of the connection whose host keys these are. */
  id: string
  /** The lines. */
  raw: string
  userDataPath: string
}

/** Answers the path of the file. */
export async function writeKnownHostsFile({ id, raw, userDataPath }: KnownHostsFile): Promise<string> {
  if (raw.trim() === '') throw new Error('writeKnownHostsFile: refusing to write empty known_hosts')
  if (!isConnectionId(id)) throw new Error(`writeKnownHostsFile: "${id}" is no name for a file`)
  const folder = join(userDataPath, 'known-hosts')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Not every file system has modes.
  await chmod(folder, 0o700).catch(() => {})
  const path = join(folder, id)
  await replaceFile(path, raw.endsWith('\n') ? raw : `${raw}\n`, 0o600, { flush: true })
  return path
}

/** With these options `ssh` trusts the host keys of this file, and no others. */
export const pinnedHostKeyOptions = (knownHostsPath: string): string[] => [
  'StrictHostKeyChecking=yes',
  `UserKnownHostsFile=${quoteOptionPath(knownHostsPath)}`,
  'GlobalKnownHostsFile=none',
  'UpdateHostKeys=no',
  'CheckHostIP=no',
]

/** `ssh` splits an option's value at blanks, and expands what follows a percent sign. */
export const quoteOptionPath = (path: string) => `"${path.replace(/["\\]/g, '\\$&').replaceAll('%', '%%')}"`
