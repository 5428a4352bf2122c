import { errorMessage } from '#common/text/error-message.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { finishInterruptedApply } from './apply-sync.ts'
import { findCheckoutOf, inWorktree, updateRefGuarded } from './git-port.ts'
import { discardPublishedSync } from './publish.ts'
import { removeSyncWorktree, scratchPathOf } from './scratch-worktree.ts'
import { SyncError, syncRefusal, toActionableSyncError } from './sync-error.ts'
import { openCheckout, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { deleteSyncReview } from './sync-review.ts'
import { backupRefOf, deleteSyncState, readSyncState, reviewRefOf, type SyncState } from './sync-state.ts'
import { isUndoId, UndoManifestStore, undoRefOf } from './undo-manifests.ts'
import { undoSync } from './undo-sync.ts'

/** Under the branch's lock: puts the branch back where it was before its update, which stays prepared. */
export async function undoApplied(
  parts: BranchSyncParts,
  place: BranchPlace,
  expectedResultSha?: string,
): Promise<void> {
  const { branch } = place
  const state = await finishInterruptedApply(parts, place)
  if (expectedResultSha !== undefined && expectedResultSha !== state?.result.newSha)
    throw syncRefusal('The applied sync result changed. Review the latest result before undoing.')
  if (!state?.applied) throw syncRefusal(`Sync for branch '${branch}' is not applied; nothing to undo`)
  const { undoManifestId } = state
  if (!undoManifestId)
    throw syncRefusal(
      `Sync for branch '${branch}' was applied but no undo point was recorded; there is nothing to undo.`,
    )

  if (!(await checkUndoAlreadyDone(place, state, false))) {
    const checkout = await openCheckout(parts, place)
    await undoSync(checkout.port, undoManifestId)
      .catch((err: unknown) => {
        throw err instanceof SyncError ? toActionableSyncError(err, branch, 'sync_rollback') : err
      })
      .finally(() => checkout.announceChanged())
  }
  const { undoManifestId: _id, pushError: _error, ...rest } = state
  await place.writeState({ ...rest, applied: false, pushOutcome: 'not-requested' }).catch((err: unknown) => {
    throw syncRefusal(
      `Undo completed for '${branch}', but saving sync state failed: ${errorMessage(err)}. Retry undo to finish recording it.`,
      err,
    )
  })
}

/** Tells an undo that ran, but wasn't recorded. `discarded`: its result is gone too. */
export async function checkUndoAlreadyDone(
  { branch, port, readTip }: BranchPlace,
  { applied, undoManifestId, supersededUndoManifestId, result, originalTip }: SyncState,
  allowMissingReview: boolean,
): Promise<'review' | 'discarded' | undefined> {
  const { previousSha, newSha } = result
  if (!applied || !undoManifestId || !isUndoId(undoManifestId) || supersededUndoManifestId) return undefined
  if ((await readTip()) !== previousSha) return undefined

  const ref = headsPrefix + branch
  const path = await findCheckoutOf(port, branch)
  if (path !== undefined) {
    const checkout = inWorktree(port, path)
    const [head, sha, status] = await Promise.all([
      checkout.exec(['symbolic-ref', 'HEAD']),
      checkout.exec(['rev-parse', 'HEAD']),
      checkout.exec(['status', '--porcelain']),
    ])
    if (head.trim() !== ref || sha.trim() !== previousSha || status.trim() !== '') return undefined
  }
  const [review, backup, manifest] = [reviewRefOf(branch), backupRefOf(branch), undoRefOf(undoManifestId)]
  const refs = await port.exec(['for-each-ref', '--format=%(refname) %(objectname)', ref, review, backup, manifest])
  const held = new Map(refs.split('\n').map((line) => line.trim().split(' ', 2) as [string, string]))
  const reviewed = held.get(review)
  if (held.get(ref) !== previousSha || held.get(backup) !== originalTip || held.has(manifest)) return undefined
  if (reviewed === undefined) return allowMissingReview ? 'discarded' : undefined
  return reviewed === newSha ? 'review' : undefined
}

/** Under the branch's lock: forgets the sync. The branch stays where it is. */
export async function dropSync({ branch, port, stateFolder, scratchRoot }: BranchPlace): Promise<void> {
  const state = await readSyncState(stateFolder, branch)
  const review = reviewRefOf(branch)
  const remove = (ref: string) => updateRefGuarded(port, ref, '', { remove: true }).catch(() => {})
  await (state ? discardPublishedSync(port, state.result).catch(() => {}) : remove(review))
  await removeSyncWorktree(port, scratchPathOf(scratchRoot, branch), { worktreeDir: scratchRoot }).catch(() => {})
  // Nothing else could name them any more, and each keeps old commits alive.
  const store = new UndoManifestStore(port)
  for (const id of [state?.undoManifestId, state?.supersededUndoManifestId])
    if (id) await store.delete(id).catch(() => {})
  await deleteSyncReview(stateFolder, branch)
  await deleteSyncState(stateFolder, branch)
  await remove(backupRefOf(branch))
}
