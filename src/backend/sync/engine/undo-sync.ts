import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, explainRefFailure, readRef, refreshCheckout, updateRefGuarded } from './git-port.ts'
import { shortSha, SyncError, syncRefusal } from './sync-error.ts'
import { fullRefOf, keepForcedAway, UndoManifestStore } from './undo-manifests.ts'

export interface UndoOptions {
  signal?: AbortSignal
  /** Also undoes what would take later commits away. They are kept under a ref. */
  force?: boolean | { branchHasNewCommits?: boolean }
}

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
    if (!isExpected && !allowsNewCommits(options))
      throw new SyncError(
        'BRANCH_HAS_NEW_COMMITS',
        `Branch '${name}' has moved since sync (now ${shortSha(current)}, expected ${shortSha(newSha)}). Pass force to undo anyway.`,
      )
  }

  for (const { ref, current, previousSha, newSha } of moved) {
    if (current === previousSha) continue
    if (current !== null && current !== newSha) await keepForcedAway(port, manifestId, current)
    const guard = current === null ? { mustNotExist: true } : { previousSha: current }
    await updateRefGuarded(port, ref, previousSha, { ...guard, signal }).catch(async (err: unknown) => {
      throw await explainRefFailure(port, ref, current, 'BRANCH_HAS_NEW_COMMITS', err)
    })
  }

  const headBranch = await currentBranchOf(port)
  const checkedOut = moved.find(({ kind, name }) => kind === 'branch' && name === headBranch)
  if (checkedOut) {
    const { name, ref, current, previousSha, newSha } = checkedOut
    const wasBackAlready = current === previousSha
    const from = current === null || wasBackAlready ? newSha : current
    await refreshCheckout(port, from, previousSha).catch(async (err: unknown) => {
      const isPutBack =
        !wasBackAlready &&
        (await updateRefGuarded(port, ref, from, { previousSha }).then(
          () => true,
          () => false,
        ))
      throw new SyncError(
        'CHECKOUT_REFRESH_BLOCKED',
        isPutBack
          ? `Could not refresh the checkout that has '${name}': ${String(err)}. '${name}' was left at ${shortSha(from)} — commit or stash the local changes and undo again.`
          : `Restored '${name}' to ${shortSha(previousSha)} but could not refresh the checkout that has it: ${String(err)}. The ref is restored; the index and working tree still describe ${shortSha(newSha)}.`,
        err,
      )
    })
  }
  await store.delete(manifestId)
}
