/*
 * Puts back the refs that a sync moved, guided by the manifest saved for it. All current positions
 * are read and judged before anything is written, so a refusal leaves the repository as it was.
 * Then tips that a forced undo takes away are kept, and the refs move, together with the worktree
 * if its branch is among them. The manifest is deleted last, which lets a failed undo be repeated.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, explainRefFailure, moveCheckout, readRef, updateRefGuarded } from './git-port.ts'
import { shortSha, SyncError, syncRefusal } from './sync-error.ts'
import { fullRefOf, keepForcedAway, UndoManifestStore } from './undo-manifests.ts'

export interface UndoOptions {
  signal?: AbortSignal
  /** Undo also what would take later commits away. They are kept under a ref. */
  force?: boolean | { branchHasNewCommits?: boolean }
}

/**
 * An object permits it only with the flag set to true; `{}` is the same as no force.
 */
export const allowsNewCommits = ({ force }: UndoOptions): boolean =>
  force === true || (typeof force === 'object' && force.branchHasNewCommits === true)

/** Puts the branch of an applied sync back, and the worktree of the port where that has it checked out. */
export async function undoSync(port: SyncGitPort, manifestId: string, options: UndoOptions = {}): Promise<void> {
  const { signal } = options
  const store = new UndoManifestStore(port)
  const manifest = await store.load(manifestId, { signal })
  if (!manifest) throw syncRefusal(`No undo manifest found for ID '${manifestId}'.`)

  const moved = await Promise.all(
    manifest.movedRefs.map(async (entry) => {
      const ref = fullRefOf(entry)
      return { ...entry, ref, current: await readRef(port, ref, { signal }) }
    }),
  )
  for (const { name, current, previousSha, newSha } of moved) {
    // An undo that was cut off may have put the branch back already.
    const isExpected = current === null || current === newSha || current === previousSha
    // If the sync moved a branch from A to B and it now stands at C, this refuses, because going
    // back to A would drop C. At A, at B or with the ref missing it goes on.
    if (!isExpected && !allowsNewCommits(options))
      throw new SyncError(
        'BRANCH_HAS_NEW_COMMITS',
        `Branch '${name}' has moved since sync (now ${shortSha(current)}, expected ${shortSha(newSha)}). Pass force to undo anyway.`,
      )
  }

  // Has to come before the refs move: afterwards nothing else may name these commits, and git
  // could collect them.
  for (const { current, previousSha, newSha } of moved)
    if (current !== null && current !== newSha && current !== previousSha)
      await keepForcedAway(port, manifestId, current)
  const refs = moved.map(({ ref, current, previousSha }) => ({ ref, from: current, to: previousSha }))
  // Returns the very same error object when no ref explains it. The callers compare by identity to
  // tell the two cases apart.
  const explain = async (err: unknown) => {
    for (const { ref, current } of moved) {
      const explained = await explainRefFailure(port, ref, current, 'BRANCH_HAS_NEW_COMMITS', err)
      if (explained !== err) return explained
    }
    return err
  }

  const headBranch = await currentBranchOf(port)
  const checkedOut = moved.find(({ kind, name }) => kind === 'branch' && name === headBranch)
  if (checkedOut) {
    const { name, current, previousSha, newSha } = checkedOut
    // Orvane may once have died between moving the branch and moving its worktree.
    const from = current === null || current === previousSha ? newSha : current
    // `from` is where the worktree stands, while `refs` says where each ref stands. For a branch
    // already back at A after an update to B, the ref entry goes from A to A but the files still
    // go from B to A.
    const move = { reason: `undo of the update of ${name}`, branch: name, refs, from, to: previousSha }
    await moveCheckout(port, move, { signal }).catch(async (err: unknown) => {
      const explained = await explain(err)
      // A cancellation is passed on as it is, not reported as a blocked checkout.
      if (explained !== err || isCancellation(err)) throw explained
      throw new SyncError(
        'CHECKOUT_REFRESH_BLOCKED',
        `Could not refresh the checkout that has '${name}': ${String(err)}. '${name}' was left at ${shortSha(from)} — commit or stash the local changes and undo again.`,
        err,
      )
    })
  } else {
    for (const { ref, from, to } of refs) {
      if (from === to) continue
      // Each ref must still be as it was read above. One that was missing must still be missing,
      // so a branch created meanwhile isn't overwritten.
      const guard = from === null ? { mustNotExist: true } : { previousSha: from }
      await updateRefGuarded(port, ref, to, { ...guard, signal }).catch(async (err: unknown) => {
        throw await explain(err)
      })
    }
  }
  // `takeBack` reads a missing undo ref as the sign of a finished undo, so this may only follow
  // the moves.
  await store.delete(manifestId)
}
