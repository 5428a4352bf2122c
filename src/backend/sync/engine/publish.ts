/*
 * Moves a branch onto a finished sync result, or throws that result away while it is parked under
 * a ref of its own. Applying first checks that the parked ref still holds the reviewed commit,
 * then moves the branch under a guard on its earlier tip, and saves the undo manifest last,
 * because that describes a move which has happened. Discarding checks the same ref and removes it
 * under a guard on the same commit. Both refuse a result whose `publishedTo` is the branch's own
 * ref.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import {
  currentBranchOf,
  explainRefFailure,
  moveCheckout,
  readRef,
  resolveRef,
  updateRefGuarded,
  type OpOptions,
} from './git-port.ts'
import { shortSha, SyncError } from './sync-error.ts'
import { createUndoId, UndoManifestStore } from './undo-manifests.ts'
import { isWorkdirClean } from './workspace-capture.ts'

/**
 * The commit fields are optional because not every status has them, so the functions below check
 * for the ones they need before they touch a ref.
 */
export interface SyncResult {
  branch: string
  /** `synced`: there is a result, and it was published. */
  status: 'synced' | 'up-to-date' | 'conflicted'
  /** The tip that the sync started from. */
  previousSha?: string
  newSha?: string
  /**
   * Full name of the ref that holds `newSha`. If it equals `headsPrefix + branch`, nothing was
   * parked.
   */
  publishedTo?: string
}

/** Moves the branch, unless it gained commits, and then the worktree of the port, where that has it checked out. */
export async function publishToBranch(
  port: SyncGitPort,
  branch: string,
  previousTip: string,
  newSha: string,
  { signal }: OpOptions = {},
): Promise<string> {
  const ref = headsPrefix + branch
  // Gives back the error to throw. The checkout case below compares it with the original by
  // identity to see whether the ref explains the failure.
  const explain = (err: unknown) => explainRefFailure(port, ref, previousTip, 'BRANCH_HAS_NEW_COMMITS', err)
  // A branch that this port's worktree doesn't have checked out needs only its ref moved, as no
  // files there depend on it.
  if ((await currentBranchOf(port)) !== branch) {
    await updateRefGuarded(port, ref, newSha, { previousSha: previousTip, signal }).catch(async (err: unknown) => {
      throw await explain(err)
    })
    return newSha
  }
  const refs = [{ ref, from: previousTip, to: newSha }]
  const move = { reason: `update of ${branch}`, branch, refs, from: previousTip, to: newSha }
  await moveCheckout(port, move, { signal }).catch(async (err: unknown) => {
    const explained = await explain(err)
    // A failure that the ref explains is thrown as explained, and a cancellation passes unchanged.
    // What remains is put down to the checkout itself, and gets a message that tells the person
    // what to do with local changes.
    if (explained !== err || isCancellation(err)) throw explained
    throw new SyncError(
      'CHECKOUT_REFRESH_BLOCKED',
      `Rebased '${branch}' but could not refresh the checkout that has it: ${String(err)}. '${branch}' was left at its pre-sync commit ${previousTip} — commit or stash the local changes and sync again.`,
      err,
    )
  })
  return newSha
}

/**
 * Forms the rest of a sentence that starts with the quoted ref name, with null standing for a
 * deleted ref.
 */
const describeStaleRef = (current: string | null) =>
  current === null ? 'no longer exists' : `now resolves to ${shortSha(current)}`

/** Moves the branch onto a result that was parked for review, and records how to take that back. */
export async function applyPublishedSync(
  port: SyncGitPort,
  result: SyncResult,
  options: OpOptions = {},
): Promise<{ undoManifestId: string }> {
  const { branch, status, previousSha, newSha, publishedTo } = result
  // Empty strings are refused like absent fields, so no ref update below can run with a blank
  // commit or ref name.
  if (status !== 'synced' || !previousSha || !newSha || !publishedTo)
    throw new SyncError(
      'INVALID_OPTIONS',
      `applyPublishedSync requires a synced result carrying branch, previousSha, newSha, and publishedTo; got status '${status}' for branch '${branch}'. Only a 'syncBranch' result whose isolation context published somewhere can be applied.`,
    )
  if (publishedTo === headsPrefix + branch)
    throw new SyncError(
      'INVALID_OPTIONS',
      `applyPublishedSync refuses '${branch}': its publishedTo ('${publishedTo}') is the branch's own ref, not a review ref. This result was not published for review — it came from an ordinary sync with no 'publishTo' (or one that resolved back to the branch itself), and the branch already holds newSha — so there is nothing to apply.`,
    )
  const reviewed = await readRef(port, publishedTo, options)
  // A deleted ref reads as null, which differs from `newSha` too, so this one comparison covers
  // both a moved and a deleted ref.
  if (reviewed !== newSha)
    throw new SyncError(
      'REVIEW_REF_STALE',
      `'${publishedTo}' ${describeStaleRef(reviewed)}, not the reviewed ${shortSha(newSha)} this result was produced from. Someone else moved, re-published, or deleted the review ref — re-sync and review again rather than apply a commit nobody reviewed.`,
    )

  // `previousSha` is the tip that the result was built from. If the branch has gained commits
  // since then, this throws and no manifest is written.
  await publishToBranch(port, branch, previousSha, newSha, options)
  return { undoManifestId: await recordAppliedSync(port, branch, previousSha, newSha) }
}

/** For a branch that has been moved. */
export async function recordAppliedSync(
  port: SyncGitPort,
  branch: string,
  previousSha: string,
  newSha: string,
): Promise<string> {
  // The reads are inside the `try` as well, so a failure of any of them is reported as a manifest
  // that wasn't saved, while the branch keeps its new tip.
  try {
    const id = createUndoId()
    // HEAD is read after the move. With the branch checked out it already resolves to the new tip,
    // so the manifest takes `previousSha` instead; with another branch checked out, HEAD's own
    // commit is right. A cleanliness check that fails counts as not clean.
    const [headBranch, headSha, workdirClean] = await Promise.all([
      currentBranchOf(port),
      resolveRef(port, 'HEAD'),
      isWorkdirClean(port).catch(() => false),
    ])
    await new UndoManifestStore(port).save({
      version: 1,
      id,
      createdAt: new Date().toISOString(),
      description: `Update of ${branch}`,
      previousHead: {
        sha: headBranch === branch ? previousSha : headSha,
        branch: headBranch,
      },
      workdirClean,
      createdRefs: [],
      deletedRefs: [],
      movedRefs: [{ kind: 'branch', name: branch, previousSha, newSha }],
    })
    return id
  } catch (err) {
    throw new SyncError(
      'UNDO_MANIFEST_NOT_SAVED',
      `Applied '${branch}' to ${shortSha(newSha)} but could not save its undo manifest: ${String(err)}. The branch move is not rolled back for a metadata write; 'undoSync' will not be able to reverse it. Its pre-apply tip was ${previousSha}.`,
      err,
    )
  }
}

/** Throws a parked result away. The branch isn't touched. */
export async function discardPublishedSync(
  port: SyncGitPort,
  { branch, status, newSha, publishedTo }: SyncResult,
  { signal }: OpOptions = {},
): Promise<void> {
  // `previousSha` isn't asked for here, unlike when applying, because the branch plays no part in
  // the removal.
  if (status !== 'synced' || !newSha || !publishedTo)
    throw new SyncError(
      'INVALID_OPTIONS',
      `discardPublishedSync requires a synced result carrying newSha and publishedTo; got status '${status}' for branch '${branch}'. Only a 'syncBranch' result whose isolation context published somewhere can be discarded.`,
    )
  if (publishedTo === headsPrefix + branch)
    throw new SyncError(
      'INVALID_OPTIONS',
      `discardPublishedSync refuses '${branch}': its publishedTo ('${publishedTo}') is the branch's own ref, not a review ref. This result was not published for review — it came from an ordinary sync with no 'publishTo' (or one that resolved back to the branch itself) — and discarding it would delete the branch's own history rather than a parked review commit. Nothing was removed.`,
    )
  const stale = (current: string | null, cause?: unknown) =>
    new SyncError(
      'REVIEW_REF_STALE',
      `'${publishedTo}' ${describeStaleRef(current)}, not the reviewed ${shortSha(newSha)} this result was produced from. Another writer likely changed or deleted it since this result was produced; nothing was removed.`,
      cause,
    )
  const reviewed = await readRef(port, publishedTo, { signal })
  if (reviewed !== newSha) throw stale(reviewed)
  try {
    // The ref can still change between the read above and this removal, so the expected commit is
    // passed again as a guard.
    await updateRefGuarded(port, publishedTo, newSha, { remove: true, previousSha: newSha, signal })
  } catch (err) {
    if (isCancellation(err)) throw err
    // Reads the ref again to find out why the removal failed. If it still holds `newSha`, the
    // cause lies elsewhere and the first error is thrown; otherwise the result is stale. If this
    // read fails as well, the first error wins, unless the read was cancelled.
    const current = await readRef(port, publishedTo, { signal }).catch((readError: unknown) => {
      throw isCancellation(readError) ? readError : err
    })
    throw current === newSha ? err : stale(current, err)
  }
}
