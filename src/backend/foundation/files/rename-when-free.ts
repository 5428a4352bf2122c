import { renameSync, type PathLike } from 'node:fs'
import { rename as renameNow } from 'node:fs/promises'
import { sleep } from '../processes/sleep.ts'
import { codeOf } from './error-codes.ts'

const heldCodes = new Set<string | undefined>(['EACCES', 'EBUSY', 'EPERM'])
const pausesMs = [20, 50, 100, 200, 500, 1000, 2000]
/** `renameWhenFreeSync` waits for less long, because the whole process stands still meanwhile. */
const blockingPausesMs = pausesMs.slice(0, 5)

/**
 * Renames a file or folder. Windows refuses that while a virus scanner reads what was just written, or another program the
 * file that is to be replaced, so there it is tried for some seconds.
 */
export async function renameWhenFree(
  from: string,
  to: string,
  {
    platform = process.platform,
    rename = renameNow,
  }: { platform?: NodeJS.Platform; rename?: (from: string, to: string) => Promise<void> } = {},
): Promise<void> {
  for (const pauseMs of platform === 'win32' ? pausesMs : []) {
    try {
      return await rename(from, to)
    } catch (err) {
      if (!heldCodes.has(codeOf(err))) throw err
      await sleep(pauseMs)
    }
  }
  return rename(from, to)
}

/** `renameWhenFree` for callers that can't wait for a promise; it gives up sooner. */
export function renameWhenFreeSync(
  from: PathLike,
  to: PathLike,
  {
    platform = process.platform,
    rename = renameSync,
  }: { platform?: NodeJS.Platform; rename?: (from: PathLike, to: PathLike) => void } = {},
): void {
  for (const pauseMs of platform === 'win32' ? blockingPausesMs : []) {
    try {
      return rename(from, to)
    } catch (err) {
      if (!heldCodes.has(codeOf(err))) throw err
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs)
    }
  }
  rename(from, to)
}
