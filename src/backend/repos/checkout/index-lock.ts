import { linkSync, watch } from 'node:fs'
import { link, lstat, unlink } from 'node:fs/promises'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { createLockFile } from '#backend/foundation/files/lock-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'

/** Git holds the lock for milliseconds, but for a commit whose hooks run meanwhile. */
const patienceMs = 1600
const longestPauseMs = 8

export const indexLockOf = (gitDir: string) => `${gitDir}/index.lock`

/** In the folder of a change: the lock that it takes is a second name of this. */
export const lockMarkOf = (folder: string) => `${folder}/lock`

/** Takes git's own lock, by a second name of `mark`, so that nobody takes it for another's. False when it stays taken. */
export async function takeIndexLock(gitDir: string, mark: string): Promise<boolean> {
  const lock = indexLockOf(gitDir)
  const begun = performance.now()
  for (;;) {
    try {
      await link(mark, lock)
      return true
    } catch (err) {
      // Without second names, the lock has the mark's text.
      if (codeOf(err) !== 'EEXIST' && (await createLockFile(lock, mark))) return true
    }
    if (performance.now() - begun > patienceMs) return false
    // An agent that commits without a pause leaves it free for a moment only.
    await sleep(1 + Math.random() * longestPauseMs)
  }
}

/**
 * Some agents remove a lock that they meet, and commit whatever is staged. It is taken again before their next git has started,
 * or else once that is done. `onLoss`: somebody may have written the index in between. Answers the function that ends this.
 */
export function guardIndexLock(gitDir: string, mark: string, onLoss: () => void): () => void {
  const retake = () => {
    try {
      linkSync(mark, indexLockOf(gitDir))
    } catch {
      // It is there, ours or another's.
      return
    }
    onLoss()
  }
  try {
    const watcher = watch(gitDir, retake).on('error', () => watcher.close())
    return () => watcher.close()
  } catch {
    // The system watches no more folders. Git's own lock is what there is.
    return () => {}
  }
}

/** Somebody may have removed ours by hand, and have taken their own since. */
export async function releaseIndexLock(gitDir: string, mark: string): Promise<void> {
  if (await holdsIndexLock(gitDir, mark)) await unlessMissing(unlink(indexLockOf(gitDir)))
}

/** Whether the lock is there, and was made with this mark. */
export async function holdsIndexLock(gitDir: string, mark: string): Promise<boolean> {
  const [lock, own] = await Promise.all(
    [indexLockOf(gitDir), mark].map((path) => unlessMissing(lstat(path, { bigint: true }))),
  )
  if (!lock || !own) return false
  return lock.ino === own.ino || (own.nlink === 1n && Number(lock.size) === Buffer.byteLength(mark))
}
