/*
 * Undoes an applied sync of one branch and records it in the sync state. `takeBack` first looks
 * for signs that an earlier run already did the git part, and then only the record is left to
 * write. Otherwise it marks the state as undoing, lets `undoSync` move the refs and the worktree,
 * and finally writes a state without the undo point. That order lets a run that was cut off
 * anywhere be repeated.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { findCheckoutOf, inWorktree, readRef } from './git-port.ts'
import { SyncError, syncRefusal, toActionableSyncError } from './sync-error.ts'
import { openCheckout, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { backupRefOf, reviewRefOf, type SyncState } from './sync-state.ts'
import { isUndoId, undoRefOf } from './undo-manifests.ts'
import { undoSync } from './undo-sync.ts'
import { isWorkdirClean } from './workspace-capture.ts'

/** Under the branch's lock: puts the branch back where it was before its update. Answers the state as it is afterwards. */
export async function takeBack(parts: BranchSyncParts, place: BranchPlace, state: SyncState): Promise<SyncState> {
  const { branch } = place
  const { undoManifestId } = state
  if (!undoManifestId)
    throw syncRefusal(
      `Sync for branch '${branch}' was applied but no undo point was recorded; there is nothing to undo.`,
    )

  // `false` means that a missing review ref is no proof of a finished undo. The `undoing` mark is
  // consulted only when the refs and the checkout prove nothing.
  const isDone = (await checkUndoAlreadyDone(place, state, false)) || (await hasEnded(place, state))
  if (!isDone) {
    const checkout = await openCheckout(parts, place)
    // Must be written before `undoSync` starts. If the process dies after the undo ref is deleted
    // but before the last write below, the next call finds the mark without the ref and goes
    // straight to recording.
    await place.writeState({ ...state, undoing: true })
    await undoSync(checkout.port, undoManifestId)
      .catch(async (err: unknown) => {
        // Takes the mark off again. A failure to write is swallowed here, so that the caller gets
        // the error of the undo itself.
        await place.writeState(state).catch(() => {})
        throw err instanceof SyncError ? toActionableSyncError(err, branch, 'sync_rollback') : err
      })
      .finally(() => checkout.announceChanged())
  }
  // Only these three keys are dropped. `result` and the rest stay, so the update can still be
  // applied later.
  const { undoManifestId: _id, pushError: _error, undoing: _undoing, ...rest } = state
  const undone = { ...rest, applied: false, pushOutcome: 'not-requested' as const }
  await place.writeState(undone).catch((err: unknown) => {
    throw syncRefusal(
      `Undo completed for '${branch}', but saving sync state failed: ${errorMessage(err)}. Retry undo to finish recording it.`,
      err,
    )
  })
  return undone
}

/** The undo point goes last. */
const hasEnded = async ({ port }: BranchPlace, state: SyncState) =>
  state.undoing === true && (await readRef(port, undoRefOf(state.undoManifestId!))) === null

/** Tells an undo that ran, but wasn't recorded. `discarded`: its result is gone too. */
export async function checkUndoAlreadyDone(
  { branch, port, readTip }: BranchPlace,
  { applied, undoManifestId, supersededUndoManifestId, result, originalTip }: SyncState,
  allowMissingReview: boolean,
): Promise<'review' | 'discarded' | undefined> {
  const { previousSha, newSha } = result
  // With a superseded undo point the refs alone don't settle the question, so the answer is
  // undefined, as it is for an id of another form.
  if (!applied || !undoManifestId || !isUndoId(undoManifestId) || supersededUndoManifestId) return undefined
  if ((await readTip()) !== previousSha) return undefined

  const ref = headsPrefix + branch
  const path = await findCheckoutOf(port, branch)
  if (path !== undefined) {
    const checkout = inWorktree(port, path)
    const [head, sha, isClean] = await Promise.all([
      checkout.exec(['symbolic-ref', 'HEAD']),
      checkout.exec(['rev-parse', 'HEAD']),
      isWorkdirClean(checkout),
    ])
    // A worktree on another branch, at another commit or with changes doesn't show a finished
    // undo, even where the branch ref is back.
    if (head.trim() !== ref || sha.trim() !== previousSha || !isClean) return undefined
  }
  const [review, backup, manifest] = [reviewRefOf(branch), backupRefOf(branch), undoRefOf(undoManifestId)]
  const refs = await port.exec(['for-each-ref', '--format=%(refname) %(objectname)', ref, review, backup, manifest])
  // Each line is a name and an object id. A pattern of `for-each-ref` can also match refs below
  // it, so the lookups go by the exact name.
  const held = new Map(refs.split('\n').map((line) => line.trim().split(' ', 2) as [string, string]))
  const reviewed = held.get(review)
  // `undoSync` deletes the manifest's ref last, so one that still exists means that the undo
  // didn't finish.
  if (held.get(ref) !== previousSha || held.get(backup) !== originalTip || held.has(manifest)) return undefined
  if (reviewed === undefined) return allowMissingReview ? 'discarded' : undefined
  return reviewed === newSha ? 'review' : undefined
}
