import { lstat, rm } from 'node:fs/promises'
import type { TrashFailedData } from '#common/git/error-codes.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/**
 * Moves files and folders to the trash of the desktop, in order and up to the first that it refuses for the reason in
 * `failure`. A server has none.
 */
export type Trash = (paths: readonly string[]) => Promise<{ moved: number; failure?: string }>

/**
 * Goes through the entries in order, up to the first that the trash refuses. `targets` are what an entry has on disk.
 * The caller finishes its work on the completed ones before it raises the failure.
 */
export async function moveToTrash(
  trash: Trash,
  entries: readonly { path: string; targets: readonly string[] }[],
): Promise<{ completed: number; failure?: Error }> {
  const places = entries.flatMap(({ targets }, at) => targets.map((path) => ({ path, at })))
  const allowed: string[] = []
  let refusal: string | undefined
  try {
    for (const { path } of places) {
      await refuseOwnFile(path)
      allowed.push(path)
    }
  } catch (err) {
    refusal = errorMessage(err)
  }
  const { moved, failure = refusal } = allowed.length > 0 ? await trash(allowed) : { moved: 0 }
  const refused = places[moved]
  if (!refused) return { completed: entries.length }
  const completed = refused.at
  const data: TrashFailedData = { remaining: [...new Set(entries.slice(completed).map((entry) => entry.path))] }
  const message = `Unable to move ${entries[completed]!.path} to the trash: ${failure}`
  return { completed, failure: new GitCommandError('TRASH_FAILED', message, { data }) }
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
