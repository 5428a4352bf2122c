import type { SyncStatus } from '#common/git/branch-sync.ts'
import { isSyncLocked } from '#backend/repos/network/sync-lock.ts'
import { countCommits, readRef, resolveTarget } from './git-port.ts'
import { finishInterrupted, isInterrupted } from './interrupted-sync.ts'
import { whileLocked, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { backupRefOf, readSyncState, reviewRefOf, type SyncState } from './sync-state.ts'
import { checkUndoAlreadyDone } from './take-back.ts'

/** Also what the person is warned of before they apply the result; that doesn't reach the pages. */
export type BranchSyncStatus = Omit<SyncStatus, 'failedRun'> &
  Pick<SyncState, 'conflictedFiles' | 'droppedCommits' | 'mergeCommits'>

export async function readSyncStatus(parts: BranchSyncParts, place: BranchPlace): Promise<BranchSyncStatus> {
  const { branch, port, stateFolder } = place
  const [locked, review, backup, tip, stored] = await Promise.all([
    isSyncLocked(stateFolder, branch),
    readRef(port, reviewRefOf(branch)),
    readRef(port, backupRefOf(branch)),
    place.readTip(),
    readSyncState(stateFolder, branch),
  ])
  const common = { locked, branch, hasBackup: backup !== null, hasResolved: review !== null }
  if (!stored)
    return {
      ...common,
      state: 'idle',
      applied: false,
      targetStale: false,
      hasSupersededUndo: false,
      target: null,
    }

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
    upstreamInPreSyncHistory: await isUpstreamIn(parts, place, [previousSha, ...(state.rebasedTips ?? [])]),
    pushAfterUpdate: state.pushAfterUpdate,
    pushOutcome: state.pushOutcome,
    pushError: state.pushError,
    conflictedFiles: state.conflictedFiles,
    droppedCommits: state.droppedCommits,
    mergeCommits: state.mergeCommits,
  }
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
  if (current === targetSha) return { targetStale: false }
  if (current === undefined) return { targetStale: true }
  return { targetStale: true, targetAhead: await countCommits(port, [`${result.newSha}..${current}`]) }
}

/** Then replacing the upstream by the result takes nobody's commits away. */
async function isUpstreamIn({ lib }: BranchSyncParts, { repoPath, branch }: BranchPlace, tips: readonly string[]) {
  const repository = lib.forRepo(repoPath)
  const upstream = (await repository.branches.getBranch(branch, { force: true }))?.upstream
  if (!upstream || upstream.missing) return undefined
  let answer: boolean | undefined
  for (const tip of tips) {
    answer = await repository.commits.isAncestorOf(upstream.name, tip)
    if (answer) break
  }
  return answer
}
