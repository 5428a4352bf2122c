import { chmod, mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isConnectionId } from '#common/remote/connection-config.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'

export interface KnownHostsFile {
  /** The id of the connection whose host keys these are. */
  id: string
  /** The text of the file. */
  raw: string
  userDataPath: string
}

const saves = createKeyedQueue()

function knownHostsPathOf({ id, userDataPath }: Omit<KnownHostsFile, 'raw'>): string {
  if (!isConnectionId(id)) throw new Error(`writeKnownHostsFile: "${id}" is no name for a file`)
  return join(userDataPath, 'known-hosts', id)
}

/** Writes the file and answers its path. */
export async function writeKnownHostsFile({ raw, ...file }: KnownHostsFile): Promise<string> {
  if (raw.trim() === '') throw new Error('writeKnownHostsFile: refusing to write empty known_hosts')
  const path = knownHostsPathOf(file)
  const folder = dirname(path)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Not every file system has modes.
  await chmod(folder, 0o700).catch(() => {})
  await replaceFile(path, raw.endsWith('\n') ? raw : `${raw}\n`, 0o600, { flush: true })
  return path
}

/** Saves a connection together with its host keys. When `save` fails, the former host keys are put back. */
export function saveWithKnownHosts<T>(file: KnownHostsFile, save: (path: string) => Promise<T>): Promise<T> {
  const path = knownHostsPathOf(file)
  return saves.run(path, async () => {
    const before = await readIfThere(path)
    await writeKnownHostsFile(file)
    try {
      return await save(path)
    } catch (err) {
      await restore(path, before).catch(() => {
        const message = 'The save failed and the scoped known_hosts file may no longer match the saved address.'
        throw new Error(message, { cause: err })
      })
      throw err
    }
  })
}

async function restore(path: string, before: string | undefined): Promise<void> {
  if ((await readIfThere(path)) === before) return
  if (before?.trim()) await replaceFile(path, before, 0o600, { flush: true })
  else await rm(path, { force: true })
}

const readIfThere = (path: string) => unlessMissing(readFile(path, 'utf8'))

/** Options with which `ssh` trusts the host keys of this file, and no others. */
export const pinnedHostKeyOptions = (knownHostsPath: string): string[] => [
  'StrictHostKeyChecking=yes',
  `UserKnownHostsFile=${quoteOptionPath(knownHostsPath)}`,
  'GlobalKnownHostsFile=none',
  'UpdateHostKeys=no',
  'CheckHostIP=no',
]

/** Quotes a path in an option: `ssh` splits an option's value at blanks, and expands what follows a percent sign. */
export const quoteOptionPath = (path: string): string => `"${path.replace(/["\\]/g, '\\$&').replaceAll('%', '%%')}"`
