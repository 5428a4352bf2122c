/*
 * Answers how a branch stands towards its last prepared or applied update, by comparing the
 * branch's present tip with the commits in the stored record. Lock, refs and record are read
 * together; then a record inherited from a deleted branch is dropped, or an interrupted run is
 * finished, before the answer is put together. Both of these take the branch's lock and announce
 * the status afterwards, so reading the status can itself write and cause an event. They are
 * skipped while the lock is held, as another run is then at work.
 */
import type { SyncStatus } from '#common/git/branch-sync.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { isHeldByAny } from '#backend/repos/network/push.ts'
import { isSyncLocked } from '#backend/repos/network/sync-lock.ts'
import { forgetUpdate } from './expired-updates.ts'
import { countCommits, readRefs, resolveTarget } from './git-port.ts'
import { finishInterrupted, isInterrupted } from './interrupted-sync.ts'
import { whileLocked, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { backupRefOf, readSyncState, reviewRefOf, type SyncState } from './sync-state.ts'
import { checkUndoAlreadyDone } from './take-back.ts'

/** The status with what the person is warned of before they apply the result, which doesn't reach the pages. */
export type BranchSyncStatus = Omit<SyncStatus, 'failedRun'> &
  Pick<SyncState, 'conflictedFiles' | 'droppedCommits' | 'mergeCommits'>

export async function readSyncStatus(parts: BranchSyncParts, place: BranchPlace): Promise<BranchSyncStatus> {
  const { branch, port, stateFolder } = place
  const [branchRef, reviewRef, backupRef] = [headsPrefix + branch, reviewRefOf(branch), backupRefOf(branch)]
  const [locked, refs, found] = await Promise.all([
    isSyncLocked(stateFolder, branch),
    readRefs(port, [branchRef, reviewRef, backupRef]),
    readSyncState(stateFolder, branch),
  ])
  const isInherited = found && !locked && (await isOfDeletedBranch(parts, place, found, refs.get(branchRef)))
  if (isInherited) {
    // A failure is only logged: the record may stay on disk, but this answer still treats the
    // branch as idle.
    await whileLocked(place, () => forgetUpdate(port, stateFolder, branch)).catch((err: unknown) =>
      parts.logger.warn('the update of a deleted branch was kept', { branch, err }),
    )
    // The refs were read before the cleanup, so they are taken out of the map by hand; otherwise
    // `hasBackup` and `hasResolved` would still report them.
    for (const ref of [reviewRef, backupRef]) refs.delete(ref)
  }
  const stored = isInherited ? undefined : found
  const tip = refs.get(branchRef) ?? null
  const common = { locked, branch, hasBackup: refs.has(backupRef), hasResolved: refs.has(reviewRef) }
  if (!stored)
    return {
      ...common,
      state: 'idle',
      applied: false,
      targetStale: false,
      hasSupersededUndo: false,
      target: null,
      upstreamInPreSyncHistory: await isUpstreamInHistory(parts, place),
    }

  // An unfinished record under a held lock belongs to a run that is still going, so only an
  // unlocked one counts as interrupted.
  const state = !locked && isInterrupted(stored, tip) ? await recover(parts, place, stored) : stored
  const { previousSha, newSha } = state.result
  return {
    ...common,
    state: tip === newSha ? 'resolved' : tip === previousSha ? 'backup' : 'modified',
    applied: state.applied,
    ...(await compareTarget(place, state)),
    hasSupersededUndo: state.supersededUndoManifestId !== undefined,
    ai: state.ai,
    resultSha: newSha,
    previousSha,
    target: state.target ?? null,
    review: await checkUndoAlreadyDone(place, state, true),
    operation: state.operation,
    upstreamInPreSyncHistory: await isUpstreamInHistory(parts, place, state),
    pushAfterUpdate: state.pushAfterUpdate,
    pushOutcome: state.pushOutcome,
    pushError: state.pushError,
    conflictedFiles: state.conflictedFiles,
    droppedCommits: state.droppedCommits,
    mergeCommits: state.mergeCommits,
  }
}

/** The branch was deleted since, and another one made under its name: its log begins later, and never knew these commits. */
async function isOfDeletedBranch(
  { lib }: BranchSyncParts,
  { repoPath, branch }: BranchPlace,
  { originalTip, result: { previousSha, newSha } }: SyncState,
  tip: string | undefined,
): Promise<boolean> {
  const own = new Set([originalTip, previousSha, newSha])
  // A missing branch keeps its record, and so does one that sits on a commit of the update,
  // without a look at the log.
  if (tip === undefined || own.has(tip)) return false
  const entries = await lib.forRepo(repoPath).refs.getReflogEntries(headsPrefix + branch)
  // The last entry is the oldest. With own commits `a1` and `b2`, a log of `c3` created and `d4`
  // committed means another branch; one entry at `b2`, or an empty log, means the record stays.
  return entries.at(-1)?.message.startsWith('branch: Created') === true && !entries.some(({ sha }) => own.has(sha))
}

/** What could not be finished now is tried again before the next apply or undo. */
const recover = (parts: BranchSyncParts, place: BranchPlace, stored: SyncState): Promise<SyncState> =>
  whileLocked(place, () => finishInterrupted(parts, place)).then(
    ({ state }) => state ?? stored,
    (err: unknown) => {
      parts.logger.warn('finishing an interrupted apply or undo failed', { branch: place.branch, err })
      return stored
    },
  )

async function compareTarget({ port }: BranchPlace, { target, targetSha, result }: SyncState) {
  const current = target === undefined ? undefined : await resolveTarget(port, target).catch(() => undefined)
  // Also equal when both are undefined, so a record without a target is not called stale.
  if (current === targetSha) return { targetStale: false }
  // The target can't be resolved any more, so there is nothing to count from.
  if (current === undefined) return { targetStale: true }
  return { targetStale: true, targetAhead: await countCommits(port, [`${result.newSha}..${current}`]) }
}

/** Moves of a branch that may write its commits anew, but throw none of them away. */
const keepsWork = /^(?:commit|merge|pull|rebase|cherry-pick|revert|am)\b/

/**
 * Whether the branch's history has its upstream. Then replacing the upstream takes nobody's commits away, and pulling
 * it would bring the old ones back.
 */
async function isUpstreamInHistory({ lib }: BranchSyncParts, { repoPath, branch }: BranchPlace, state?: SyncState) {
  const repository = lib.forRepo(repoPath)
  const current = await repository.branches.getBranch(branch, { force: state !== undefined })
  const upstream = current?.upstream
  // Undefined means that the question doesn't arise, unlike false, which is a real answer.
  if (!upstream || upstream.missing) return undefined
  const { newSha, previousSha } = state?.result ?? {}
  const earlierTips = state ? [state.result.previousSha, ...(state.rebasedTips ?? [])] : []
  const isAtState = current.sha === newSha || current.sha === previousSha
  // On a commit of the update the recorded tips can settle it, without the reflog.
  if (isAtState && (await isHeldByAny(lib, repository, upstream.name, earlierTips))) return true
  // With nothing ahead or nothing behind, the two have not diverged, and the log needn't be
  // searched.
  if (upstream.state.ahead === 0 || upstream.state.behind === 0) return isAtState ? false : undefined

  const entries = await repository.refs.getReflogEntries(headsPrefix + branch)
  const isOurs = (sha: string) => state?.applied === true && sha === newSha
  // Finds the newest move that may have thrown commits away. The applied result is let through
  // whatever its message says, because the tips it was made from are on record.
  const end = entries.findIndex(({ sha, message }) => !keepsWork.test(message) && !isOurs(sha))
  // That move's own commit still counts, but nothing older. For the messages commit, rebase,
  // reset, commit, `end` is 2 and the first three are kept; at -1 the whole log is.
  const tips = entries.slice(0, end < 0 ? undefined : end + 1).map(({ sha }) => sha)
  // The tips from before the update are added only if the walk got back to the applied result;
  // past a reset they are no longer known to be part of this history.
  return isHeldByAny(lib, repository, upstream.name, tips.some(isOurs) ? [...tips, ...earlierTips] : tips)
}
