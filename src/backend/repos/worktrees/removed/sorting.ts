import { lstat, mkdir, readdir, rename, rmdir, unlink } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { inWritable } from '#backend/foundation/files/remove-when-free.ts'
import { isMadeFile, isMadeFolder } from './surely-reproducible.ts'
import type { TrackedFiles } from './tracked-files.ts'

/** Names need not be valid text, so paths are bytes, and keys have one character for each. */
export const childOf = (folder: Buffer, name: Buffer): Buffer => Buffer.concat([folder, Buffer.from(sep), name])
export const keyOf = (within: string, name: Buffer): string =>
  within ? `${within}/${name.toString('latin1')}` : name.toString('latin1')

interface SortingOptions {
  tracked: TrackedFiles
  /** A submodule of which nothing is nowhere else. */
  isElsewhere: (path: string, folder: Buffer) => Promise<boolean>
  /** Where folders go that are to be deleted, on the same disk. */
  discarded: string
  /** Is called before each file, and may wait, or fail to end the work. */
  pace: () => Promise<void>
}

/**
 * Leaves in the folder of a removed worktree only what is nowhere else. What can't be looked at stays. It can be cut off
 * anywhere and done again.
 */
export async function sortOut(root: string, options: SortingOptions): Promise<void> {
  const { tracked, isElsewhere, discarded, pace } = options
  await mkdir(discarded, { recursive: true, mode: 0o700 })
  let count = (await readdir(discarded)).length
  const discard = async (folder: Buffer) => {
    for (;;) {
      const to = join(discarded, String(count++))
      if ((await unlessMissing(lstat(to))) === undefined) return rename(folder, to)
    }
  }

  async function sortFolder(folder: Buffer, within: string): Promise<boolean> {
    const names = await readdir(folder, { encoding: 'buffer' }).catch(() => undefined)
    if (!names) return false
    let isEmpty = true
    for (const name of names) {
      await pace()
      const isGone = await sortEntry(folder, name, within).catch((err: unknown) => {
        if (codeOf(err) === undefined) throw err
        return codeOf(err) === 'ENOENT'
      })
      isEmpty &&= isGone
    }
    return isEmpty
  }

  /** Answers whether it is gone. */
  async function sortEntry(folder: Buffer, name: Buffer, within: string): Promise<boolean> {
    const [path, key] = [childOf(folder, name), keyOf(within, name)]
    const text = name.toString('latin1')
    const stats = await lstat(path, { bigint: true })
    if (!stats.isDirectory()) {
      const isMade = tracked.committedBlobOf(key) === undefined && isMadeFile(text)
      const isPointer = key === '.git'
      if (!isPointer && !isMade && !(await tracked.isCommitted(key, path, stats))) return false
      await inWritable(folder, () => unlink(path))
      return true
    }
    const names = await readdir(path).catch((): string[] => [])
    const isMade = isMadeFolder(text, names) && !tracked.holdsTracked(key)
    if (isMade || (tracked.isSubmodule(key) && (await isElsewhere(key, path)))) {
      await inWritable(folder, () => discard(path))
      return true
    }
    // Another repository: its files belong together.
    if (names.includes('.git') || !(await sortFolder(path, key))) return false
    await inWritable(folder, () => rmdir(path))
    return true
  }

  await sortFolder(Buffer.from(root), '')
}

/** Removes a folder file by file. */
export async function removeSlowly(path: Buffer, pace: () => Promise<void>): Promise<void> {
  for (const name of (await unlessMissing(inWritable(path, () => readdir(path, { encoding: 'buffer' })))) ?? []) {
    await pace()
    const child = childOf(path, name)
    if ((await inWritable(path, () => lstat(child))).isDirectory()) await removeSlowly(child, pace)
    else await inWritable(path, () => unlink(child))
  }
  await unlessMissing(rmdir(path))
}
