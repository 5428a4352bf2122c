import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { isFullSha } from '#common/git/revisions.ts'
import { parseJson } from '#common/json/read.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { branchFileName, syncFolderIn } from '#backend/repos/network/sync-lock.ts'

const sha = z.string().refine(isFullSha)
const count = z.int().min(0)

const updateSchema = z.object({
  version: z.literal(1),
  applied: z.boolean(),
  /** The branch's tip before the sync. */
  originalTip: sha,
  /** From before rebases that the tip above still holds. The remote may have one of them, if they were never pushed. */
  rebasedTips: z.array(sha).optional(),
  target: z.string().optional(),
  /** Where the target was when the result was prepared. */
  targetSha: sha.optional(),
  operation: z.enum(['rebase', 'merge']).optional(),
  pushAfterUpdate: z.boolean().optional(),
  pushOutcome: z.enum(['not-requested', 'pushed', 'no-upstream', 'remote-changed', 'push-rejected']).optional(),
  pushError: z.string().optional(),
  pushTarget: z
    .object({ branch: z.string(), remote: z.string(), remoteBranch: z.string(), expectedUpstreamSha: sha })
    .optional(),
  /** A model was to resolve conflicts. */
  ai: z.boolean().optional(),
  undoManifestId: z.string().optional(),
  /** An undo has begun, and nobody has noted its end yet. */
  undoing: z.boolean().optional(),
  /** The undo manifest of an applied update that a later run replaced. */
  supersededUndoManifestId: z.string().optional(),
  conflictedFiles: count.optional(),
  /** Commits of the branch that were not replayed. */
  droppedCommits: count.optional(),
  mergeCommits: count.optional(),
  result: z.object({
    branch: z.string(),
    status: z.literal('synced'),
    previousSha: sha,
    newSha: sha,
    publishedTo: z.string(),
  }),
})

const syncStateSchema = updateSchema.extend({
  /** The applied update in whose place this one was prepared. It can be undone again once this one is dropped. */
  replaced: updateSchema.optional(),
})

/** What is known of a branch's prepared or applied update. */
export type SyncState = z.infer<typeof syncStateSchema>
export type SyncPushOutcome = NonNullable<SyncState['pushOutcome']>

/** Holds the result until it is applied or dropped. Neither name can clash with that of another branch's ref. */
export const reviewRefOf = (branch: string): string => `refs/orvane/sync/result/${branchFileName(branch)}`
/** Holds the tip from before the sync. */
export const backupRefOf = (branch: string): string => `refs/orvane/sync/backup/${branchFileName(branch)}`

const stateFile = (stateFolder: string, branch: string) =>
  join(syncFolderIn(stateFolder), 'states', `${branchFileName(branch)}.json`)

/** Undefined also for a record that doesn't hold for this branch. */
export async function readSyncState(stateFolder: string, branch: string): Promise<SyncState | undefined> {
  const text = await unlessMissing(readOutsideText(stateFile(stateFolder, branch)))
  const { data: state } = syncStateSchema.safeParse(parseJson(text ?? ''))
  const isOwn =
    state?.result.branch === branch &&
    state.result.publishedTo === reviewRefOf(branch) &&
    (state.pushTarget === undefined || state.pushTarget.branch === branch)
  return isOwn ? state : undefined
}

export const writeSyncState = (stateFolder: string, branch: string, state: SyncState): Promise<void> =>
  replaceFile(stateFile(stateFolder, branch), JSON.stringify(state, null, 2), undefined, { flush: true })

export const deleteSyncState = (stateFolder: string, branch: string): Promise<void> =>
  rm(stateFile(stateFolder, branch), { force: true })

export interface ApplyRisk {
  destructive: boolean
  reason: 'unknown' | 'dropped-commits' | 'merge-commits' | 'clean' | 'ai-resolved'
  conflictedFiles?: number
  droppedCommits?: number
  mergeCommits?: number
}

/** What a person should know before the result is applied. */
export function describeApplyRisk({
  conflictedFiles,
  droppedCommits = 0,
  mergeCommits = 0,
}: Pick<SyncState, 'conflictedFiles' | 'droppedCommits' | 'mergeCommits'>): ApplyRisk {
  if (conflictedFiles === undefined) return { destructive: true, reason: 'unknown' }
  if (droppedCommits > 0) return { destructive: true, reason: 'dropped-commits', conflictedFiles, droppedCommits }
  if (mergeCommits > 0) return { destructive: true, reason: 'merge-commits', conflictedFiles, mergeCommits }
  if (conflictedFiles === 0) return { destructive: false, reason: 'clean', conflictedFiles }
  return { destructive: true, reason: 'ai-resolved', conflictedFiles }
}
