import { lstat, rm } from 'node:fs/promises'
import type { TrashFailedData } from '#common/git/error-codes.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/**
 * Moves files and folders to the trash of the desktop, in order and up to the first that it refuses for the reason in
 * `failure`. `origins` are the places that they come back to. A server has none.
 */
export type Trash = (
  paths: readonly string[],
  origins?: readonly string[],
) => Promise<{ moved: number; failure?: string }>

/** What was asked of the disk for one chosen path: `targets` are what it has there. */
interface Entry {
  targets: readonly string[]
  /** What the targets come from, where they are only second names. */
  origins?: readonly string[]
}

/** The caller finishes its work on the completed entries before it raises the failure. */
interface Removal<E extends Entry> {
  completed: E[]
  failure?: Error
}

/** Waiting for a disk takes most of the time. */
const concurrentPaths = 64

/** Goes through the entries in order, up to the first that the trash refuses. */
export async function moveToTrash<E extends Entry & { path: string }>(
  trash: Trash,
  entries: readonly E[],
): Promise<Removal<E>> {
  const places = entries.flatMap(({ targets, origins = targets }, at) =>
    targets.map((path, target) => ({ path, at, origin: origins[target]! })),
  )
  const checks = await mapSettledWithConcurrency(places, concurrentPaths, ({ path }) => refuseOwnFile(path))
  const refusal = checks.find((check) => check.status === 'rejected')
  const allowed = places.slice(0, refusal && checks.indexOf(refusal))
  const { moved, failure = errorMessage(refusal?.reason) } =
    allowed.length > 0
      ? await trash(
          allowed.map(({ path }) => path),
          allowed.map(({ origin }) => origin),
        )
      : { moved: 0 }
  const refused = places[moved]
  if (!refused) return { completed: [...entries] }
  const remaining = entries.slice(refused.at)
  const data: TrashFailedData = { remaining: [...new Set(remaining.map((entry) => entry.path))] }
  const message = `Unable to move ${remaining[0]!.path} to the trash: ${failure}`
  return { completed: entries.slice(0, refused.at), failure: new GitCommandError('TRASH_FAILED', message, { data }) }
}

/** In place of `moveToTrash` where there is no trash, or the person chose so. Takes files and links only. */
export async function deleteAll<E extends Entry>(entries: readonly E[]): Promise<Removal<E>> {
  const completed: E[] = []
  let failure: Error | undefined
  await mapSettledWithConcurrency(entries, concurrentPaths, async (entry) => {
    if (failure) return
    try {
      for (const target of entry.targets) {
        if ((await lstat(target).catch(() => undefined))?.isFile()) await refuseOwnFile(target)
        await rm(target, { force: true })
      }
      completed.push(entry)
    } catch (err) {
      failure ??= err as Error
    }
  })
  return { completed, failure }
}
