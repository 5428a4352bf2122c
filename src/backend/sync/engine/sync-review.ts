/*
 * Keeps a JSON record per branch of how the conflicts of a prepared result were resolved. Each
 * record carries the commit it describes, and a reader has to name the commit it asks about, so a
 * record left from an earlier result is not taken for the present one.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { SyncReview } from '#common/git/branch-sync.ts'
import { parseJson } from '#common/json/read.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { branchFileName, syncFolderIn } from '#backend/repos/network/sync-lock.ts'

/** Beside the state of the sync, which is read far more often. */

const version = z.object({ sha: z.string(), path: z.string().optional() })

const hunk = z.object({
  startLine: z.int(),
  blockLength: z.int(),
  ours: z.string(),
  theirs: z.string(),
  base: z.string().optional(),
  choice: z.enum(['ours', 'theirs', 'merged']),
  result: z.string(),
  confidence: z.number().optional(),
  reason: z.string().optional(),
})

const reviewSchema = z.object({
  /** The result that it is about. */
  resultSha: z.string(),
  resolutions: z.array(
    z.object({
      file: z.string(),
      method: z.string(),
      confidence: z.number(),
      reasoning: z.string().optional(),
      reviewHint: z.string().optional(),
      versions: z.object({ base: version, ours: version, theirs: version, result: version }).partial().optional(),
      hunks: z.array(hunk).optional(),
      commit: z.object({ sha: z.string() }).optional(),
    }),
  ),
  summary: z
    .object({
      verdict: z.string(),
      needsReview: z.array(z.object({ file: z.string(), reason: z.string(), confidence: z.number().optional() })),
      prose: z.string().optional(),
    })
    .optional(),
})

const reviewFile = (stateFolder: string, branch: string) =>
  join(syncFolderIn(stateFolder), 'reviews', `${branchFileName(branch)}.json`)

/** Null when the result had no conflicts. */
export async function readSyncReview(
  stateFolder: string,
  branch: string,
  resultSha: string,
): Promise<SyncReview | null> {
  const text = await unlessMissing(readOutsideText(reviewFile(stateFolder, branch)))
  // `safeParse` doesn't throw: a record of another shape leaves `data` undefined, and the
  // comparison below then answers null as for a missing one.
  const { data } = reviewSchema.safeParse(parseJson(text ?? ''))
  // A record written for commit `a1` yields null when asked about `b2`, even though the file is
  // there and valid.
  if (data?.resultSha !== resultSha) return null
  const { resolutions, summary } = data
  return { resolutions, ...(summary && { summary }) }
}

/**
 * The file name depends on the branch alone, so a new review takes the place of the one before.
 */
export const writeSyncReview = (
  stateFolder: string,
  branch: string,
  resultSha: string,
  review: SyncReview,
): Promise<void> => replaceFile(reviewFile(stateFolder, branch), JSON.stringify({ resultSha, ...review }), undefined)

/**
 * With `force`, a file that isn't there is no error, so this can be called whether or not a review
 * was written.
 */
export const deleteSyncReview = (stateFolder: string, branch: string): Promise<void> =>
  rm(reviewFile(stateFolder, branch), { force: true })
