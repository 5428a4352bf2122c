import { hash } from 'node:crypto'
import { mkdir, rm, stat, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { createLockFile, isUnfinishedLock, removeAbandonedLock } from '#backend/foundation/files/lock-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import {
  awaitSign,
  describeOwnWork,
  hasEnded,
  isElsewhere,
  isSilent,
  parseWorkOwner,
  signRenewalMs,
} from '#backend/foundation/processes/work-owner.ts'

/** While another process writes or removes the lock. */
const retryPauseMs = 25

/** Readable, and still distinct for branches that differ only in case or punctuation. */
export const branchFileName = (branch: string): string =>
  `${branch.replace(/[^\w-]+/g, '_').slice(0, 60)}-${hash('sha1', branch).slice(0, 12)}`

/** What branch sync keeps beside a repository's own files. */
export const syncFolderIn = (stateFolder: string): string => join(stateFolder, 'orvane', 'sync')

const lockPathOf = (stateFolder: string, branch: string): string => lockFileIn(stateFolder, branchFileName(branch))
const lockFileIn = (stateFolder: string, name: string): string => join(syncFolderIn(stateFolder), 'locks', name)

/** What we hold, by path. */
const held = new Map<string, { text: string; renewal: NodeJS.Timeout }>()

/** Keeps every other process, and this one, from syncing the branch until `releaseSyncLock`. */
export async function acquireSyncLock(stateFolder: string, branch: string): Promise<void> {
  const path = lockPathOf(stateFolder, branch)
  await mkdir(dirname(path), { recursive: true })
  const text = JSON.stringify({ ...(await describeOwnWork()), timestamp: Date.now() })
  while (!(await createLockFile(path, text))) {
    const owner = parseWorkOwner((await readLock(path)) ?? '')
    if (owner && isElsewhere(owner)) await awaitSign(() => readSign(path))
    if (!(await isAbandoned(path)) || !(await removeAbandonedLock(path, () => isAbandoned(path))))
      await sleep(retryPauseMs)
  }
  const renew = () => void utimes(path, new Date(), new Date()).catch(() => {})
  clearInterval(held.get(path)?.renewal)
  held.set(path, { text, renewal: setInterval(renew, signRenewalMs).unref() })
}

export async function releaseSyncLock(stateFolder: string, branch: string): Promise<void> {
  const path = lockPathOf(stateFolder, branch)
  const own = held.get(path)
  if (!own) return
  clearInterval(own.renewal)
  held.delete(path)
  // After a long sleep of this machine, another may have taken it over.
  if ((await unlessMissing(readOutsideText(path))) === own.text) await rm(path, { force: true })
}

/** Whether a live process is syncing the branch now. */
export const isSyncLocked = (stateFolder: string, branch: string): Promise<boolean> =>
  isNameLocked(stateFolder, branchFileName(branch))

/** Whether a branch is locked, by its `branchFileName`. */
export const isNameLocked = (stateFolder: string, name: string): Promise<boolean> =>
  isAbandoned(lockFileIn(stateFolder, name)).then(
    () => false,
    () => true,
  )

const readLock = (path: string) =>
  readOutsideText(path).catch((err: unknown) => (isMissing(err) ? undefined : 'unreadable'))

const readSign = async (path: string) => (await unlessMissing(stat(path)))?.mtimeMs

/** Fails while the owner lives; false when there is no lock, or its owner has yet to write who it is. */
async function isAbandoned(path: string): Promise<boolean> {
  const content = await readLock(path)
  if (content === undefined) return false
  if (content === '') return isUnfinishedLock(path)
  const owner = parseWorkOwner(content)
  if (!owner) return true
  // After the restart of a container, the new process often has the pid of the dead one.
  const isOfEarlierProcess =
    owner.pid === process.pid &&
    !owner.startIdentity &&
    Number(recordOf(parseJson(content))?.timestamp) < performance.timeOrigin
  if (isOfEarlierProcess) return true
  if (isElsewhere(owner) ? isSilent(await readSign(path)) : await hasEnded(owner)) return true
  throw new Error(`Sync operation already in progress (pid ${owner.pid})`)
}
