import { lstat, mkdir, rmdir } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'

export const staleLockMs = 10_000
const attempts = 3
const patienceMs = 3000
const retryMs = 25
const inUseOnWindows: unknown[] = ['EPERM', 'EBUSY']

/** Takes a lock in the way of agent programs: who makes a certain folder beside a file holds the lock of that file. */
export async function acquireLockDirectory(path: string, now: number): Promise<'taken' | 'busy' | 'unlockable'> {
  for (let attempt = 0; attempt < attempts; attempt++) {
    try {
      await mkdir(path)
      return 'taken'
    } catch (err) {
      if (process.platform === 'win32' && inUseOnWindows.includes(codeOf(err))) return 'busy'
      if (codeOf(err) !== 'EEXIST') return 'unlockable'
    }
    try {
      if (now - (await lstat(path)).mtimeMs <= staleLockMs) return 'busy'
      await rmdir(path)
    } catch (err) {
      if (!isMissing(err)) return 'busy'
    }
  }
  return 'busy'
}

/** Waits a while for the lock, and then runs the change all the same: a launch must not hang on it. */
export async function withLockDirectory<Result>(path: string, change: () => Promise<Result>) {
  const end = Date.now() + patienceMs
  let verdict = await acquireLockDirectory(path, Date.now())
  while (verdict === 'busy' && Date.now() < end) {
    await delay(retryMs)
    verdict = await acquireLockDirectory(path, Date.now())
  }
  try {
    return { result: await change(), contended: verdict !== 'taken' }
  } finally {
    // One that stays behind goes stale.
    if (verdict === 'taken') await rmdir(path).catch(() => {})
  }
}
