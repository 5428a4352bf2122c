import { lstat, readdir, rmdir, unlink } from 'node:fs/promises'
import { sep } from 'node:path'
import { sleep } from '../processes/sleep.ts'
import { codeOf, unlessMissing } from './error-codes.ts'

const maxRetries = 4
const retryStepMs = 300

/**
 * Removes a file or folder, if it is there, and gives other programs a few seconds to let go of it. The retries of `rm`
 * itself multiply with every folder around what is held: for a program that runs from `node_modules`, they take an hour.
 */
export async function removeWhenFree(path: string): Promise<void> {
  for (let retry = 1; ; retry++) {
    try {
      await unlessMissing(removeTree(Buffer.from(path)))
      return
    } catch (err) {
      if (retry > maxRetries || !['EBUSY', 'ENOTEMPTY', 'EPERM'].includes(codeOf(err) ?? '')) throw err
      await sleep(retryStepMs * retry)
    }
  }
}

/**
 * Fails once nothing else can be removed. A recursive `rm` fails at once and goes on deleting, also what is made at the same
 * place meanwhile. Not every name is valid text.
 */
async function removeTree(path: Buffer): Promise<void> {
  if (!(await lstat(path)).isDirectory()) return unlink(path)
  const names = await readdir(path, { encoding: 'buffer' })
  const removals = names.map((name) => unlessMissing(removeTree(Buffer.concat([path, Buffer.from(sep), name]))))
  for (const removal of await Promise.allSettled(removals)) if (removal.status === 'rejected') throw removal.reason
  await rmdir(path)
}
