/*
 * Finds private keys by file name and then by the first bytes of each file, and answers them
 * sorted by path. A missing folder gives an empty list.
 */
import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { LocalSshKey } from '#common/remote/remote-bridge.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { backupMarker } from './rename-with-backup.ts'

const headBytes = 128

/** The person's private keys in a folder. */
export async function scanSshKeyFolder(folder: string): Promise<LocalSshKey[]> {
  const names = (await unlessMissing(readdir(folder))) ?? []
  const present = new Set(names)
  const candidates = names.filter(
    (name) => name.startsWith('id_') && !name.endsWith('.pub') && !name.includes(backupMarker),
  )
  const keys = await Promise.all(
    candidates.map(async (name): Promise<LocalSshKey[]> => {
      const privatePath = join(folder, name)
      // A file that can't be read, or has gone since the listing, is left out and doesn't fail the
      // whole scan.
      if (!(await isPrivateKey(privatePath).catch(() => false))) return []
      return [{ privatePath, ...(present.has(`${name}.pub`) && { publicPath: `${privatePath}.pub` }) }]
    }),
  )
  return keys.flat().toSorted((a, b) => a.privatePath.localeCompare(b.privatePath))
}

async function isPrivateKey(path: string): Promise<boolean> {
  // Checked before opening, since opening a named pipe could wait for a writer without end.
  if (!(await stat(path)).isFile()) return false
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(headBytes), 0, headBytes, 0)
  // The optional words let both `BEGIN PRIVATE KEY` and `BEGIN OPENSSH PRIVATE KEY` match.
  return /^-----BEGIN (?:[A-Z\d]+ )*PRIVATE KEY-----/.test(buffer.toString('utf8', 0, bytesRead))
}
