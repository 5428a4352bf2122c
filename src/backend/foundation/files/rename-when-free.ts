import { rename as renameNow } from 'node:fs/promises'
import { sleep } from '../processes/sleep.ts'
import { codeOf } from './error-codes.ts'

const heldCodes = new Set<string | undefined>(['EACCES', 'EBUSY', 'EPERM'])
const pausesMs = [20, 50, 100, 200, 500, 1000, 2000]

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
