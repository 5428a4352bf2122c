import { chmod, lstat, readdir, rmdir, unlink } from 'node:fs/promises'
import { sep } from 'node:path'
import { sleep } from '../processes/sleep.ts'
import { codeOf, unlessMissing } from './error-codes.ts'

const maxRetries = 4
const retryStepMs = 300

/**
 * Removes a file or folder, if it is there, and gives other programs a few seconds to let go of it. The retries of `rm`
 * itself multiply with every folder around what is held: for a program that runs from `node_modules`, they take an hour.
 */
export async function removeWhenFree(path: string | Buffer): Promise<void> {
  for (let retry = 1; ; retry++) {
    try {
      await unlessMissing(removeTree(typeof path === 'string' ? Buffer.from(path) : path))
      return
    } catch (err) {
      if (retry > maxRetries || !['EBUSY', 'ENOTEMPTY', 'EPERM'].includes(codeOf(err) ?? '')) throw err
      await sleep(retryStepMs * retry)
    }
  }
}

/**
 * Makes a folder writable for a change. Go, Bazel and others keep their downloads in read-only folders, in which even
 * the owner can delete nothing.
 */
export async function inWritable<Result>(folder: Buffer, change: () => Promise<Result>): Promise<Result> {
  return change().catch(async (err: unknown) => {
    if (!['EACCES', 'EPERM'].includes(codeOf(err) ?? '')) throw err
    await chmod(folder, 0o700)
    return change()
  })
}

/**
 * Removes a tree entry by entry, and fails only once nothing else can be removed. A recursive `rm` fails early and goes
 * on deleting in the background, also what is made at the same place meanwhile. Paths are bytes, since not every name
 * is valid text.
 */
async function removeTree(path: Buffer, folder?: Buffer): Promise<void> {
  const change = <Result>(work: () => Promise<Result>) => (folder ? inWritable(folder, work) : work())
  if (!(await change(() => lstat(path))).isDirectory()) return change(() => unlink(path))
  const names = await inWritable(path, () => readdir(path, { encoding: 'buffer' }))
  const removals = names.map((name) => unlessMissing(removeTree(Buffer.concat([path, Buffer.from(sep), name]), path)))
  for (const removal of await Promise.allSettled(removals)) if (removal.status === 'rejected') throw removal.reason
  await change(() => rmdir(path))
}
