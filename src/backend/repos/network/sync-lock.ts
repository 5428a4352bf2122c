import { hash } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { createLockFile, isUnfinishedLock, removeAbandonedLock } from '#backend/foundation/files/lock-files.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'

/** While another process writes or removes the lock. */
const retryPauseMs = 25

/** Readable, and still distinct for branches that differ only in case or punctuation. */
export const branchFileName = (branch: string): string =>
  `${branch.replace(/[^\w-]+/g, '_').slice(0, 60)}-${hash('sha1', branch).slice(0, 12)}`

/** What branch sync keeps beside a repository's own files. */
export const syncFolderIn = (stateFolder: string): string => join(stateFolder, 'orvane', 'sync')

const lockPathOf = (stateFolder: string, branch: string): string => lockFileIn(stateFolder, branchFileName(branch))
const lockFileIn = (stateFolder: string, name: string): string => join(syncFolderIn(stateFolder), 'locks', name)

/** Keeps every other process, and this one, from syncing the branch until `releaseSyncLock`. */
export async function acquireSyncLock(stateFolder: string, branch: string): Promise<void> {
  const path = lockPathOf(stateFolder, branch)
  await mkdir(dirname(path), { recursive: true })
  const owner = JSON.stringify({ pid: process.pid, timestamp: Date.now() })
  while (!(await createLockFile(path, owner)))
    if (!(await isAbandoned(path)) || !(await removeAbandonedLock(path, () => isAbandoned(path))))
      await sleep(retryPauseMs)
}

export const releaseSyncLock = (stateFolder: string, branch: string): Promise<void> =>
  rm(lockPathOf(stateFolder, branch), { force: true })

/** Whether a live process is syncing the branch now. */
export const isSyncLocked = (stateFolder: string, branch: string): Promise<boolean> =>
  isNameLocked(stateFolder, branchFileName(branch))

/** The same by the `branchFileName`. */
export const isNameLocked = (stateFolder: string, name: string): Promise<boolean> =>
  isAbandoned(lockFileIn(stateFolder, name)).then(
    () => false,
    () => true,
  )

/** Fails while the owner lives; false when there is no lock, or its owner has yet to write who it is. */
async function isAbandoned(path: string): Promise<boolean> {
  const content = await readOutsideText(path).catch((err: unknown) => (isMissing(err) ? undefined : 'unreadable'))
  if (content === undefined) return false
  if (content === '') return isUnfinishedLock(path)
  const owner = recordOf(parseJson(content))
  const pid = Number.isSafeInteger(owner?.pid) ? Number(owner?.pid) : 0
  // After the restart of a container, the new process often has the pid of the dead one.
  const isOfEarlierProcess = pid === process.pid && Number(owner?.timestamp) < performance.timeOrigin
  if (pid > 0 && !isOfEarlierProcess && isPidTaken(pid))
    throw new Error(`Sync operation already in progress (pid ${pid})`)
  return true
}
