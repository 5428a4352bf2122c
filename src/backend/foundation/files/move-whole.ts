import { copyFile, lstat, mkdir, readdir, readlink, rename, symlink, utimes } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { codeOf } from './error-codes.ts'
import { removeWhenFree } from './remove-when-free.ts'

/**
 * Copies a tree to another disk. Its folders stay writable, so that the copy can be removed again; pipes and the like
 * hold nothing and are left out.
 */
async function copyTree(from: Buffer, to: Buffer): Promise<void> {
  const stats = await lstat(from)
  if (stats.isSymbolicLink()) return symlink(await readlink(from, { encoding: 'buffer' }), to)
  if (stats.isDirectory()) {
    await mkdir(to, { mode: stats.mode | 0o700 })
    for (const name of await readdir(from, { encoding: 'buffer' }))
      await copyTree(
        ...([from, to].map((folder) => Buffer.concat([folder, Buffer.from(sep), name])) as [Buffer, Buffer]),
      )
  } else if (stats.isFile()) await copyFile(from, to)
  else return
  await utimes(to, stats.atime, stats.mtime)
}

/**
 * The place of a copy that isn't complete yet: beside its final place, under a name that nobody else gives. What a
 * killed process leaves there is deleted later.
 */
export const partialOf = (place: string): string => join(dirname(place), `.${basename(place)}.orvane-partial`)

/**
 * Moves a file or folder with `place`, also to another disk. There it is copied to `partial` first, which lies on the disk of
 * its new place: what a kill or a full disk cuts off must never pass for the whole. The original goes last.
 */
export async function moveWhole(from: Buffer, partial: string, place: (from: Buffer) => Promise<void>): Promise<void> {
  try {
    return await place(from)
  } catch (err) {
    if (codeOf(err) !== 'EXDEV') throw err
  }
  await removeWhenFree(partial)
  try {
    const copy = Buffer.from(partial)
    await copyTree(from, copy)
    await place(copy)
  } finally {
    await removeWhenFree(partial)
  }
  await removeWhenFree(from)
}

/** `moveWhole` to a place where nothing is. */
export const moveFolder = (from: string, to: string): Promise<void> =>
  moveWhole(Buffer.from(from), partialOf(to), (near) => rename(near, to))
