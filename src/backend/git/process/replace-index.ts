import { rmSync, statSync, writeFileSync, type BigIntStats } from 'node:fs'
import { rm, utimes } from 'node:fs/promises'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { renameWhenFreeSync } from '#backend/foundation/files/rename-when-free.ts'
import { copyIndex } from './copy-index.ts'

/** Git reads each file that is as new as the index, by the second. From this time on, an index is newer than its files. */
export const trustedFrom = (indexTimeMs: number): number => (Math.floor(indexTimeMs / 1000) + 1) * 1000

/**
 * For an index that has no edit hidden behind such a time. `lookedAt`: when git began to read the files; what is written later
 * has another second than they. Needs no lock: one that somebody writes just now gets an older time, with which git only
 * reads more files than it has to.
 */
export const trustFiles = (index: string, lookedAt: number): Promise<void> =>
  utimes(index, new Date(), new Date(Math.floor(lookedAt / 1000) * 1000))

/**
 * Puts a prepared index in the place of a worktree's, while that is as it was seen. False when it isn't, or when a git is at
 * work there. An agent's git fails at a lock, so ours is there for no longer than a rename takes.
 */
export async function replaceIndex(prepared: string, index: string, seen: BigIntStats): Promise<boolean> {
  const ready = `${index}.next-${process.pid}`
  try {
    await copyIndex(prepared, ready)
    return placeAtOnce(ready, index, seen)
  } finally {
    await rm(ready, { force: true })
  }
}

/** Without a pause between the steps, in which a busy machine would keep the lock for a second. */
function placeAtOnce(ready: string, index: string, seen: BigIntStats): boolean {
  const lock = `${index}.lock`
  try {
    writeFileSync(lock, '', { flag: 'wx' })
  } catch (err) {
    if (codeOf(err) === 'EEXIST') return false
    throw err
  }
  try {
    const now = statSync(index, { bigint: true })
    if (now.ino !== seen.ino || now.mtimeNs !== seen.mtimeNs || now.size !== seen.size) return false
    renameWhenFreeSync(ready, index)
    return true
  } finally {
    rmSync(lock, { force: true })
  }
}
