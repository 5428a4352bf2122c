import { lstat, rm } from 'node:fs/promises'
import type { TrashFailedData } from '#common/git/error-codes.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/** Moves a file or folder to the trash of the desktop. A server has none. */
export type Trash = (path: string) => Promise<void>

/**
 * Goes through the entries in order, up to the first that the trash refuses. `targets` are what an entry has on disk.
 * The caller finishes its work on the completed ones before it raises the failure.
 */
export async function moveToTrash(
  trash: Trash,
  entries: readonly { path: string; targets: readonly string[] }[],
): Promise<{ completed: number; failure?: Error }> {
  for (const [completed, { path, targets }] of entries.entries()) {
    try {
      for (const target of targets) {
        await refuseOwnFile(target)
        await trash(target)
      }
    } catch (cause) {
      const data: TrashFailedData = { remaining: [...new Set(entries.slice(completed).map((entry) => entry.path))] }
      const message = `Unable to move ${path} to the trash: ${errorMessage(cause)}`
      return { completed, failure: new GitCommandError('TRASH_FAILED', message, { data, cause }) }
    }
  }
  return { completed: entries.length }
}

/** In place of `moveToTrash` where there is no trash, or the person chose so. Takes files and links only. */
export async function deleteAll(entries: readonly { targets: readonly string[] }[]): ReturnType<typeof moveToTrash> {
  for (const [completed, { targets }] of entries.entries()) {
    try {
      for (const target of targets) {
        if ((await lstat(target).catch(() => undefined))?.isFile()) await refuseOwnFile(target)
        await rm(target, { force: true })
      }
    } catch (err) {
      return { completed, failure: err as Error }
    }
  }
  return { completed: entries.length }
}
