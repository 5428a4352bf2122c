import { isRecent } from '#common/schedules/recent.ts'
import { open, rm, stat, type FileHandle } from 'node:fs/promises'
import { codeOf, unlessMissing } from './error-codes.ts'

/**
 * A lock without an owner is abandoned after this time: writing or removing one takes far less, so whoever began it has
 * died.
 */
export const stuckLockMs = 10_000

/**
 * Creates a lock file. False when there is one already. Needs no hard links, which exFAT and some network folders lack.
 */
export async function createLockFile(path: string, owner: string): Promise<boolean> {
  let file: FileHandle
  try {
    file = await open(path, 'wx')
  } catch (err) {
    if (codeOf(err) === 'EEXIST') return false
    throw err
  }
  try {
    await file.writeFile(owner).finally(() => file.close())
    return true
  } catch (err) {
    // A full disk still takes the empty file, which would look like somebody's lock long after there is room again.
    await rm(path, { force: true })
    throw err
  }
}

/** Whether whoever made the lock died before it wrote who it is. */
export async function isUnfinishedLock(path: string): Promise<boolean> {
  const facts = await unlessMissing(stat(path))
  return facts?.size === 0 && !isRecent(facts.mtimeMs, stuckLockMs)
}

/**
 * Removes a lock whose owner is gone. Several processes may find it abandoned at once; only one at a time removes it,
 * so that none deletes a lock that another has made since. False when another process is at it.
 */
export async function removeAbandonedLock(path: string, isAbandoned: () => Promise<boolean>): Promise<boolean> {
  const removalPath = `${path}.removal`
  if (!(await createLockFile(removalPath, ''))) {
    if (await isUnfinishedLock(removalPath)) await rm(removalPath, { force: true })
    return false
  }
  try {
    if (await isAbandoned()) await rm(path, { force: true })
    return true
  } finally {
    await rm(removalPath, { force: true })
  }
}
