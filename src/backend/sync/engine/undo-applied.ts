import { updateRefGuarded } from './git-port.ts'
import { finishInterrupted } from './interrupted-sync.ts'
import { discardPublishedSync } from './publish.ts'
import { removeSyncWorktree, scratchPathOf } from './scratch-worktree.ts'
import { syncRefusal } from './sync-error.ts'
import type { BranchPlace, BranchSyncParts } from './sync-parts.ts'
import { deleteSyncReview } from './sync-review.ts'
import { backupRefOf, deleteSyncState, readSyncState, reviewRefOf } from './sync-state.ts'
import { takeBack } from './take-back.ts'
import { UndoManifestStore } from './undo-manifests.ts'

/** Under the branch's lock: puts the branch back where it was before its update, which stays prepared. */
export async function undoApplied(
  parts: BranchSyncParts,
  place: BranchPlace,
  expectedResultSha?: string,
): Promise<void> {
  const { state, hasUndone } = await finishInterrupted(parts, place)
  if (expectedResultSha !== undefined && expectedResultSha !== state?.result.newSha)
    throw syncRefusal('The applied sync result changed. Review the latest result before undoing.')
  if (hasUndone) return
  if (!state?.applied) throw syncRefusal(`Sync for branch '${place.branch}' is not applied; nothing to undo`)
  await takeBack(parts, place, state)
}

/**
 * Under the branch's lock: forgets the sync. The branch stays where it is. An update that was applied before a dropped one
 * was prepared can be undone as before.
 */
export async function dropSync({ branch, port, stateFolder, scratchRoot, writeState }: BranchPlace): Promise<void> {
  const state = await readSyncState(stateFolder, branch)
  const review = reviewRefOf(branch)
  const remove = (ref: string) => updateRefGuarded(port, ref, '', { remove: true }).catch(() => {})
  await (state ? discardPublishedSync(port, state.result).catch(() => {}) : remove(review))
  await removeSyncWorktree(port, scratchPathOf(scratchRoot, branch), { worktreeDir: scratchRoot }).catch(() => {})
  const earlier = state?.applied ? undefined : state?.replaced
  if (earlier) {
    await updateRefGuarded(port, review, earlier.result.newSha, {}).catch(() => {})
    await updateRefGuarded(port, backupRefOf(branch), earlier.originalTip, {}).catch(() => {})
    await deleteSyncReview(stateFolder, branch)
    return writeState(earlier)
  }
  // Nothing else could name them any more, and each keeps old commits alive.
  const store = new UndoManifestStore(port)
  for (const id of [state?.undoManifestId, state?.supersededUndoManifestId])
    if (id) await store.delete(id).catch(() => {})
  await deleteSyncReview(stateFolder, branch)
  await deleteSyncState(stateFolder, branch)
  await remove(backupRefOf(branch))
}
