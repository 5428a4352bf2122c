import { mkdir, rm, stat, utimes } from 'node:fs/promises'
import { hostname } from 'node:os'
import { dirname } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isRecord, parseJson } from '#common/json/read.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { createLockFile, isUnfinishedLock, removeAbandonedLock } from '#backend/foundation/files/lock-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import {
  describeOwnWork,
  hasEnded,
  isElsewhere,
  isSilent,
  parseWorkOwner,
  signRenewalMs,
} from '#backend/foundation/processes/work-owner.ts'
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
  const text = await readSmallFile(lockFile).catch(() => '')
  const owner = parseJson(text)
  if (!isRecord(owner) || typeof owner.host !== 'string' || typeof owner.pid !== 'number') return 'unverifiable'
  if (checker) return checker({ host: owner.host, pid: owner.pid })
  const work = parseWorkOwner(text)
  // Only those who say where their process counts also renew their locks.
  if (work?.system !== undefined && isElsewhere(work))
    return isSilent((await unlessMissing(stat(lockFile)))?.mtimeMs) ? 'dead' : 'unverifiable'
  if (owner.host !== hostname()) return 'unverifiable'
  // Another process may have the id by now.
  if (work?.startIdentity && (await hasEnded(work))) return 'dead'
  try {
    process.kill(owner.pid, 0)
    return 'alive'
  } catch (err) {
    return codeOf(err) === 'ESRCH' ? 'dead' : 'unverifiable'
  }
}

/** Whether the lock's owner is gone, as also when a kill left nothing but the empty file. */
async function isAbandoned(lockFile: string): Promise<boolean> {
  return (await probeLockOwner(lockFile)) === 'dead' || isUnfinishedLock(lockFile)
}

async function tryToLock(lockFile: string, owner: string): Promise<boolean> {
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
  const owner = JSON.stringify({ host: hostname(), ...(await describeOwnWork()) })
  for (let attempt = 1; !(await tryToLock(lockFile, owner)); attempt++) {
    if (!waits || attempt >= maxAttempts) throw new MarkerLockContentionError(lockFile)
    await sleep(retryDelayMs)
    throwIfCancelled(signal)
  }
  const renewal = setInterval(
    () => void utimes(lockFile, new Date(), new Date()).catch(() => {}),
    signRenewalMs,
  ).unref()
  try {
    return await work()
  } finally {
    clearInterval(renewal)
    // After a long sleep of this machine, another process may have taken it over.
    if ((await readSmallFile(lockFile).catch(() => '')) === owner) await rm(lockFile, { force: true })
  }
}
