import { hash, randomUUID } from 'node:crypto'
import { link, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'

/** Readable, and still distinct for branches that differ only in case or punctuation. */
export const branchFileName = (branch: string): string =>
  `${branch.replace(/[^\w-]+/g, '_').slice(0, 60)}-${hash('sha1', branch).slice(0, 12)}`

/** What branch sync keeps beside a repository's own files. */
export const syncFolderIn = (stateFolder: string): string => join(stateFolder, 'orvane', 'sync')

const lockPathOf = (stateFolder: string, branch: string): string =>
  join(syncFolderIn(stateFolder), 'locks', branchFileName(branch))

/** Keeps every other process, and this one, from syncing the branch until `releaseSyncLock`. */
export async function acquireSyncLock(stateFolder: string, branch: string): Promise<void> {
  const path = lockPathOf(stateFolder, branch)
  await mkdir(dirname(path), { recursive: true })
  await acquire(path)
}

export const releaseSyncLock = (stateFolder: string, branch: string): Promise<void> =>
  rm(lockPathOf(stateFolder, branch), { force: true })

/** Whether a live process is syncing the branch now. */
export const isSyncLocked = (stateFolder: string, branch: string): Promise<boolean> =>
  isAbandoned(lockPathOf(stateFolder, branch)).then(
    () => false,
    () => true,
  )

async function acquire(path: string): Promise<void> {
  // Published whole by a link: a lock that existed before its content would be taken over as unreadable.
  const finished = `${path}.${randomUUID()}.tmp`
  await writeFile(finished, JSON.stringify({ pid: process.pid, timestamp: Date.now() }), { flag: 'wx' })
  try {
    while (!(await publish(finished, path)) && !(await takeOver(finished, path)));
  } finally {
    await rm(finished, { force: true })
  }
}

const publish = (finished: string, path: string): Promise<boolean> =>
  link(finished, path).then(
    () => true,
    (err: unknown) => {
      if (codeOf(err) !== 'EEXIST') throw err
      return false
    },
  )

/** False when the lock was released meanwhile. */
async function takeOver(finished: string, path: string): Promise<boolean> {
  if (!(await isAbandoned(path))) return false
  // Two that both saw the dead owner must not both replace it, so the takeover has a lock of its own.
  const guard = `${path}.takeover`
  await acquire(guard)
  try {
    if (!(await isAbandoned(path))) return false
    await rename(finished, path)
    return true
  } finally {
    await rm(guard, { force: true })
  }
}

/** Fails while the owner lives; false when there is no lock. */
async function isAbandoned(path: string): Promise<boolean> {
  const content = await readOutsideText(path).catch((err: unknown) => (isMissing(err) ? undefined : ''))
  if (content === undefined) return false
  const owner = recordOf(parseJson(content))
  const pid = Number.isSafeInteger(owner?.pid) ? Number(owner?.pid) : 0
  // After the restart of a container, the new process often has the pid of the dead one.
  const isOfEarlierProcess = pid === process.pid && Number(owner?.timestamp) < performance.timeOrigin
  if (pid > 0 && !isOfEarlierProcess && isPidTaken(pid))
    throw new Error(`Sync operation already in progress (pid ${pid})`)
  return true
}
