import type { Stats } from 'node:fs'
import { chmod, link, lstat, mkdir, readdir, readlink, rename, rmdir, symlink, unlink } from 'node:fs/promises'
import { sep } from 'node:path'
import { toError } from '#common/async/cancellation.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { moveWhole, partialOf } from '#backend/foundation/files/move-whole.ts'
import { inWritable, removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import { readableName } from '#backend/repos/checkout/place.ts'
import { isDiskFull } from './record.ts'
import { childOf, keyOf } from './sorting.ts'
import { readContent, type TrackedFiles } from './tracked-files.ts'

/** Larger ones count as different. */
const maxComparedBytes = 16 * 1024 * 1024

export interface BroughtBack {
  files: string[]
  /** What is there by now is another one, or the checkout has moved on from what they were changed from. */
  inTheWay: string[]
}

interface BringingOptions {
  tracked: TrackedFiles
  /** Answers which of the files are in the checkout as they were committed, with these blobs. */
  findUnchanged: (blobs: ReadonlyMap<string, string>) => Promise<ReadonlySet<string>>
}

const parentOf = (path: Buffer) => path.subarray(0, path.lastIndexOf(sep))

async function isSame(one: Buffer, other: Buffer): Promise<boolean> {
  const [mine, theirs] = await Promise.all([lstat(one), lstat(other)])
  const isComparable = mine.isFile() === theirs.isFile() && mine.isSymbolicLink() === theirs.isSymbolicLink()
  if (!isComparable || theirs.isDirectory() || mine.size !== theirs.size || mine.size > maxComparedBytes) return false
  const read = (path: Buffer, stats: Stats) => readContent(path, stats, maxComparedBytes).catch(() => undefined)
  const [content, there] = await Promise.all([read(one, mine), read(other, theirs)])
  return there !== undefined && content?.equals(there) === true
}

/** Fails with EEXIST rather than replacing anything. The original goes last. */
async function placeFile(from: Buffer, to: Buffer): Promise<void> {
  if ((await lstat(from)).isSymbolicLink()) await symlink(await readlink(from, { encoding: 'buffer' }), to)
  else
    await link(from, to).catch(async (err: unknown) => {
      // A disk without second names.
      if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK', 'EINVAL'].includes(codeOf(err) ?? '')) throw err
      if (await unlessMissing(lstat(to))) throw Object.assign(new Error('Something is there'), { code: 'EEXIST' })
      await rename(from, to)
    })
  await unlessMissing(unlink(from))
}

async function placeFolder(from: Buffer, to: Buffer): Promise<void> {
  const { mode } = await lstat(from)
  // A folder that is moved is written to: it names the one around it.
  await inWritable(from, () => rename(from, to))
  await chmod(to, mode)
}

/**
 * Moves what lay only in a removed worktree into a new one. A file that is there by now stays as it is, and so does the
 * kept one, unless both are the same.
 */
export async function bringBack(
  root: string,
  target: string,
  { tracked, findUnchanged }: BringingOptions,
): Promise<BroughtBack> {
  const files: string[] = []
  const inTheWay: string[] = []
  const edited = new Map<string, { from: Buffer; to: Buffer; blob: string }>()
  /** Beside the whole worktree, where no git takes it for a new file. */
  const partial = partialOf(target)

  let noRoom: Error | undefined
  const noteFailure = (key: string) => (err: unknown) => {
    if (codeOf(err) === undefined) throw err
    if (isDiskFull(err)) noRoom = toError(err)
    else inTheWay.push(readableName(key))
  }

  async function bringFolder(from: Buffer, to: Buffer, within: string): Promise<void> {
    for (const name of await readdir(from, { encoding: 'buffer' })) {
      const key = keyOf(within, name)
      await bringEntry(childOf(from, name), childOf(to, name), key).catch(noteFailure(key))
    }
  }

  async function bringEntry(from: Buffer, to: Buffer, key: string): Promise<void> {
    const [own, there] = [await lstat(from), await unlessMissing(lstat(to))]
    if (!own.isDirectory()) {
      const blob = tracked.committedBlobOf(key)
      if (there && (await isSame(from, to))) await unlink(from)
      else if (there && blob) edited.set(key, { from, to, blob })
      else if (there || blob) inTheWay.push(readableName(key))
      else {
        await mkdir(parentOf(to), { recursive: true })
        await moveWhole(from, partial, (near) => placeFile(near, to))
        files.push(readableName(key))
      }
      return
    }
    const isRepository = (await readdir(from)).includes('.git')
    if ((!there && !tracked.holdsTracked(key)) || isRepository) {
      await mkdir(parentOf(to), { recursive: true })
      await moveWhole(from, partial, (near) => placeFolder(near, to))
      files.push(`${readableName(key)}/`)
    } else if (there && !there.isDirectory()) inTheWay.push(`${readableName(key)}/`)
    else {
      await bringFolder(from, to, key)
      await rmdir(from).catch(() => {})
    }
  }

  /** Only in place of the very file that git has said to be as committed. */
  async function replace(from: Buffer, to: Buffer, seen: Stats): Promise<void> {
    const now = await lstat(to)
    if (now.ino !== seen.ino || now.mtimeMs !== seen.mtimeMs || now.size !== seen.size)
      throw Object.assign(new Error('The file has changed meanwhile'), { code: 'EEXIST' })
    await rename(from, to)
  }

  async function bringEdited(): Promise<void> {
    const seen = new Map<string, Stats>()
    for (const [key, { to }] of edited) seen.set(key, await lstat(to))
    const unchanged = await findUnchanged(new Map(Array.from(edited, ([key, { blob }]) => [key, blob])))
    for (const [key, { from, to }] of edited) {
      if (!unchanged.has(key)) inTheWay.push(readableName(key))
      else
        await moveWhole(from, partial, (near) => replace(near, to, seen.get(key)!)).then(
          () => files.push(readableName(key)),
          noteFailure(key),
        )
    }
  }

  await removeWhenFree(partial)
  await bringFolder(Buffer.from(root), Buffer.from(target), '')
  if (edited.size > 0) await bringEdited()
  // What does fit is there, and the next start tries again.
  if (noRoom) throw noRoom
  return { files, inTheWay }
}
