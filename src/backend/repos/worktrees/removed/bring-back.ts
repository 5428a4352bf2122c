import type { Stats } from 'node:fs'
import { cp, link, lstat, mkdir, readdir, readlink, rename, rm, rmdir, symlink, unlink } from 'node:fs/promises'
import { sep } from 'node:path'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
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
const readName = (key: string) => Buffer.from(key, 'latin1').toString()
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
    await link(from, to).catch((err: unknown) => {
      if (codeOf(err) === 'EEXIST' || codeOf(err) === 'ENOENT') throw err
      // Another disk, or one without second names.
      return copyWhole(from, to)
    })
  await unlink(from)
}

async function placeFolder(from: Buffer, to: Buffer): Promise<void> {
  await rename(from, to).catch(async (err: unknown) => {
    if (codeOf(err) !== 'EXDEV') throw err
    await copyWhole(from, to)
    await rm(from.toString(), { recursive: true })
  })
}

const copyWhole = (from: Buffer, to: Buffer) =>
  cp(from.toString(), to.toString(), {
    recursive: true,
    force: false,
    errorOnExist: true,
    verbatimSymlinks: true,
    preserveTimestamps: true,
  })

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

  async function bringFolder(from: Buffer, to: Buffer, within: string): Promise<void> {
    for (const name of await readdir(from, { encoding: 'buffer' })) {
      const key = keyOf(within, name)
      await bringEntry(childOf(from, name), childOf(to, name), key).catch((err: unknown) => {
        if (codeOf(err) === undefined) throw err
        inTheWay.push(readName(key))
      })
    }
  }

  async function bringEntry(from: Buffer, to: Buffer, key: string): Promise<void> {
    const [own, there] = [await lstat(from), await unlessMissing(lstat(to))]
    if (!own.isDirectory()) {
      const blob = tracked.committedBlobOf(key)
      if (there && (await isSame(from, to))) await unlink(from)
      else if (there && blob) edited.set(key, { from, to, blob })
      else if (there || blob) inTheWay.push(readName(key))
      else {
        await mkdir(parentOf(to), { recursive: true })
        await placeFile(from, to)
        files.push(readName(key))
      }
      return
    }
    const isRepository = (await readdir(from)).includes('.git')
    if ((!there && !tracked.holdsTracked(key)) || isRepository) {
      await mkdir(parentOf(to), { recursive: true })
      await placeFolder(from, to)
      files.push(`${readName(key)}/`)
    } else if (there && !there.isDirectory()) inTheWay.push(`${readName(key)}/`)
    else {
      await bringFolder(from, to, key)
      await rmdir(from).catch(() => {})
    }
  }

  /** Only in place of the very file that git has said to be as committed. */
  async function replace(key: string, seen: Stats): Promise<boolean> {
    const { from, to } = edited.get(key)!
    const now = await lstat(to)
    if (now.ino !== seen.ino || now.mtimeMs !== seen.mtimeMs || now.size !== seen.size) return false
    await rename(from, to)
    return true
  }

  await bringFolder(Buffer.from(root), Buffer.from(target), '')
  if (edited.size > 0) {
    const seen = new Map<string, Stats>()
    for (const [key, { to }] of edited) seen.set(key, await lstat(to))
    const unchanged = await findUnchanged(new Map(Array.from(edited, ([key, { blob }]) => [key, blob])))
    for (const key of edited.keys()) {
      const isBack = unchanged.has(key) && (await replace(key, seen.get(key)!).catch(() => false))
      ;(isBack ? files : inTheWay).push(readName(key))
    }
  }
  return { files, inTheWay }
}
