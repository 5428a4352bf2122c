/*
 * Gathers what work on one branch's sync needs: the shared services, and a place that ties the
 * branch to a working copy, a git port and its state folder. A caller locates the branch first and
 * hands the place on, either to run work under the branch's lock or to open the worktree that has
 * the branch checked out. The place's functions are bound to its branch and folder, so code that
 * holds a place needs neither again.
 */
import type { SyncProgressEvent } from '#common/git/branch-sync.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { createSyncGitPort, type SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { GitCredentials } from '#backend/repos/network/git-credentials.ts'
import { acquireSyncLock, releaseSyncLock } from '#backend/repos/network/sync-lock.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { Signing } from '#backend/repos/signing/signing-guard.ts'
import type { ConflictResolver } from '../resolve/conflict-resolver.ts'
import { currentBranchOf, findCheckoutOf, inWorktree, readRef } from './git-port.ts'
import { findPausedRebaseOf } from './paused-rebase.ts'
import { scratchRootIn } from './scratch-worktree.ts'
import { syncRefusal } from './sync-error.ts'
import { writeSyncState, type SyncState } from './sync-state.ts'

export interface BranchSyncParts {
  lib: GitLibrary
  git: Pick<GitService, 'push' | 'prepareSyncPushLease'>
  events: BackendEventEmitter
  logger: ScopedLogger
  signing: Pick<Signing, 'withSigningGuard'>
  credentials: Pick<GitCredentials, 'gitCredentialEnvironment'>
  conflictResolver: ConflictResolver
  track: TrackUsage | undefined
}

/** One branch, seen from one working copy. */
export interface BranchPlace {
  repoPath: string
  branch: string
  port: SyncGitPort
  /** The common git directory: the worktrees of a repository share what is known of its branches. */
  stateFolder: string
  scratchRoot: string
  readTip: () => Promise<string | null>
  writeState: (state: SyncState) => Promise<void>
  announceStatus: () => void
  emitProgress: (event: SyncProgressEvent) => void
}

/** Without a branch, the one that is checked out. */
export async function locateBranch(
  { lib, events, credentials }: BranchSyncParts,
  repoPath: string,
  named: string | undefined,
): Promise<BranchPlace> {
  const port = createSyncGitPort(lib, repoPath, await credentials.gitCredentialEnvironment())
  // An empty name counts as none, like a missing one, and falls back to the checked out branch.
  const [branch, stateFolder] = await Promise.all([named || currentBranchOf(port), port.findCommonGitDir()])
  if (!branch) throw syncRefusal('No branch is checked out here. Check one out, then try again.')
  return {
    repoPath,
    branch,
    port,
    stateFolder,
    scratchRoot: scratchRootIn(stateFolder),
    // Reads the ref anew at each call, so work under the lock can see a tip that moved after the
    // place was made.
    readTip: () => readRef(port, headsPrefix + branch),
    writeState: (state) => writeSyncState(stateFolder, branch, state),
    announceStatus: () => void events.emit('sync-status-changed', { repoPath, branch }),
    emitProgress: (event) => void events.emit('sync-progress', { repoPath, branch, ...event }),
  }
}

/** Nobody else changes the branch's sync meanwhile, in whatever process. */
export async function whileLocked<Result>(
  { stateFolder, branch, announceStatus }: BranchPlace,
  work: () => Promise<Result>,
): Promise<Result> {
  // Stays outside the `try`: if the lock can't be had, the work doesn't run, nothing is released
  // and no status is announced.
  await acquireSyncLock(stateFolder, branch)
  try {
    return await work()
  } finally {
    // A failed release is swallowed, since an error thrown in `finally` would replace the result
    // or the error of the work. The announcement comes after it, so that whoever reads the status
    // in response doesn't find this run's lock still held.
    await releaseSyncLock(stateFolder, branch).catch(() => {})
    announceStatus()
  }
}

/** The worktree that follows when the branch moves; the repository's own when none has it checked out. */
export async function openCheckout(
  { events }: Pick<BranchSyncParts, 'events'>,
  { branch, port, repoPath, stateFolder }: BranchPlace,
): Promise<{ port: SyncGitPort; announceChanged(): void }> {
  // Git detaches HEAD while a rebase is paused, so no worktree has the branch checked out then,
  // although the rebase will move it at its end. Hence this test comes before the search for a
  // checkout.
  if (await findPausedRebaseOf(stateFolder, branch))
    throw syncRefusal(`'${branch}' is being rebased in one of its worktrees. Finish or abort that first.`)
  const path = await findCheckoutOf(port, branch)
  return {
    port: path === undefined ? port : inWorktree(port, path),
    // Names the worktree that changed, not the one the request came from: with the branch checked
    // out in `/work/b` and a place at `/work/a`, the event carries `/work/b`.
    announceChanged: () => void events.emit('git-changed', { repoPath: path ?? repoPath, scopes: ['all'] }),
  }
}
