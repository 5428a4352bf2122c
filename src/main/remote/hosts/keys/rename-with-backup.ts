import { randomBytes } from 'node:crypto'
import { rename, rm } from 'node:fs/promises'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'

/** Marks the names of files that were set aside. One that is still there was left by a replacement that was cut off. */
export const backupMarker = '.orvane-backup-'

export interface FileMove {
  from: string
  to: string
}

/** Puts files in the place of others, all or none. For Windows, where a file that is open can't be replaced. */
export async function renameWithBackup(moves: readonly FileMove[]): Promise<void> {
  const suffix = `${backupMarker}${process.pid}-${randomBytes(4).toString('hex')}`
  const setAside: string[] = []
  for (const { to } of moves) {
    const isMoved = await rename(to, to + suffix).then(
      () => true,
      () => false,
    )
    if (isMoved) setAside.push(to)
  }
  try {
    for (const { from, to } of moves) await renameWhenFree(from, to)
  } catch (err) {
    for (const path of setAside) {
      await rm(path, { force: true }).catch(() => {})
      await rename(path + suffix, path)
    }
    throw err
  }
  await Promise.all(setAside.map((path) => rm(path + suffix, { force: true }).catch(() => {})))
}
