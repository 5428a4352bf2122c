import { mkdir, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { dirname } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isRecord, parseJson } from '#common/json/read.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { createLockFile, isUnfinishedLock, removeAbandonedLock } from '#backend/foundation/files/lock-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { readSmallFile } from '#backend/git/process/git-dir-files.ts'

type OwnerState = 'alive' | 'dead' | 'unverifiable'

const retryDelayMs = 100
const maxAttempts = 150

export class MarkerLockContentionError extends Error {
  override name = 'MarkerLockContentionError'

  constructor(lockFile: string) {
    super(`Another process is changing this repository's optimizations. If none is running, remove ${lockFile}`)
  }
}

export async function probeLockOwner(
  lockFile: string,
  checker?: (owner: { host: string; pid: number }) => OwnerState | Promise<OwnerState>,
): Promise<OwnerState> {
  const owner = parseJson(await readSmallFile(lockFile).catch(() => ''))
  if (!isRecord(owner) || typeof owner.host !== 'string' || typeof owner.pid !== 'number') return 'unverifiable'
  if (checker) return checker({ host: owner.host, pid: owner.pid })
  if (owner.host !== hostname()) return 'unverifiable'
  try {
    process.kill(owner.pid, 0)
    return 'alive'
  } catch (err) {
    return codeOf(err) === 'ESRCH' ? 'dead' : 'unverifiable'
  }
}

/** Also when a kill left nothing but the empty file. */
async function isAbandoned(lockFile: string): Promise<boolean> {
  return (await probeLockOwner(lockFile)) === 'dead' || isUnfinishedLock(lockFile)
}

async function tryToLock(lockFile: string): Promise<boolean> {
  const owner = JSON.stringify({ host: hostname(), pid: process.pid })
  if (await createLockFile(lockFile, owner)) return true
  const isFree = (await isAbandoned(lockFile)) && (await removeAbandonedLock(lockFile, () => isAbandoned(lockFile)))
  return isFree && createLockFile(lockFile, owner)
}

/** Holds across processes. Only the lock of an owner that is known to be dead is taken over. */
export async function withLockFile<Result>(
  lockFile: string,
  work: () => Promise<Result>,
  { waits = true, signal }: { waits?: boolean; signal?: AbortSignal } = {},
): Promise<Result> {
  // Not recursive: outside a repository that would leave a `.git` behind.
  await mkdir(dirname(lockFile)).catch((err: unknown) => {
    if (codeOf(err) !== 'EEXIST') throw err
  })
  for (let attempt = 1; !(await tryToLock(lockFile)); attempt++) {
    if (!waits || attempt >= maxAttempts) throw new MarkerLockContentionError(lockFile)
    await sleep(retryDelayMs)
    throwIfCancelled(signal)
  }
  try {
    return await work()
  } finally {
    await rm(lockFile, { force: true })
  }
}
