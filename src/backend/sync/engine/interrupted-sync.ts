import { currentBranchOf, moveCheckout } from './git-port.ts'
import { recordAppliedSync } from './publish.ts'
import { openCheckout, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { readSyncState, type SyncState } from './sync-state.ts'
import { takeBack } from './take-back.ts'

/** Orvane may have died between moving the branch and moving its worktree. */
export function isInterrupted({ applied, undoing, result }: SyncState, tip: string | null): boolean {
  return applied ? undoing === true && tip === result.previousSha : tip === result.newSha
}

/**
 * Under the branch's lock. The worktree of an interrupted apply looks as if somebody had taken the update back, and that of
 * an interrupted undo as if somebody had made the update anew. Answers the branch's state as it is afterwards, and whether
 * it was an undo that is finished now.
 */
export async function finishInterrupted(
  parts: BranchSyncParts,
  place: BranchPlace,
): Promise<{ state: SyncState | undefined; hasUndone: boolean }> {
  const state = await readSyncState(place.stateFolder, place.branch)
  if (!state || !isInterrupted(state, await place.readTip())) return { state, hasUndone: false }
  if (state.applied) return { state: await takeBack(parts, place, state), hasUndone: true }
  const { previousSha, newSha } = state.result
  const checkout = await openCheckout(parts, place)
  const { branch } = place
  // It changes nothing in a worktree that has the result already.
  if ((await currentBranchOf(checkout.port)) === branch)
    await moveCheckout(checkout.port, {
      reason: `update of ${branch}`,
      branch,
      refs: [],
      from: previousSha,
      to: newSha,
    })
  const undoManifestId = await recordAppliedSync(checkout.port, place.branch, previousSha, newSha)
  const applied = { ...state, applied: true, undoManifestId }
  await place.writeState(applied)
  checkout.announceChanged()
  return { state: applied, hasUndone: false }
}
