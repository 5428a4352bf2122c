import type {
  BranchLanded,
  ConflictPreviewFile,
  LandedOnTarget,
  SyncDetection,
  SyncOperation,
  SyncPush,
  SyncReview,
} from '#common/git/branch-sync.ts'
import { repositoryOperation } from '#backend/repos/facade/repository-operation.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { applyPrepared, pushAfterSyncApply } from './apply-sync.ts'
import { detectSync, previewConflicts, readLandedOnTarget } from './previews.ts'
import { runSync, type SyncRunParams, type SyncRunResult } from './run-sync.ts'
import { locateBranch, whileLocked, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { readSyncReview } from './sync-review.ts'
import { readSyncState } from './sync-state.ts'
import { readSyncStatus, type BranchSyncStatus } from './sync-status.ts'
import { resolveEndsNow, resolveSyncTarget } from './sync-target.ts'
import { dropSync, undoApplied } from './undo-applied.ts'

/**
 * Brings the branches of one working copy up to date. A run only prepares the result, in a worktree of its own; the person
 * looks at it, and then it is applied, and can be undone. Without a branch, each method means the one that is checked out.
 */
export interface BranchSyncService {
  run(params: SyncRunParams): Promise<SyncRunResult>
  /** Ends the runs that were started here. What they did is dropped. */
  stop(): void
  /** With the run that failed last, while nothing has been done about the branch since. */
  status(branch?: string): Promise<BranchSyncStatus & { failure?: SyncRunFailure }>
  /** How the conflicts of the branch's result were decided; null when there were none. */
  review(branch?: string): Promise<SyncReview | null>
  /** Refuses when the result, or what is to be pushed, isn't what the caller looked at. Answers how the push went. */
  apply(branch?: string, expectedResultSha?: string, expectedPushAfterUpdate?: boolean): Promise<SyncPush>
  undoApply(branch?: string, expectedResultSha?: string): Promise<void>
  rollback(branch?: string): Promise<void>
  /** Drops what is prepared, and the way back from what is applied. The branch stays where it is. */
  abort(branch?: string): Promise<void>
  /** Without a target, against the branch's own base. What it says of conflicts is for a rebase, unless the operation is named. */
  detect(target?: string, head?: string, operation?: SyncOperation): Promise<SyncDetection>
  landed(target?: string): Promise<BranchLanded | null>
  landedOnTarget(target?: string): Promise<LandedOnTarget | null>
  conflictPreview(target?: string, operation?: SyncOperation): Promise<ConflictPreviewFile[]>
}

export interface SyncRunFailure {
  result: SyncRunResult
  /** The commit that it was to update. */
  head: string
}

export interface BranchSyncs {
  open(repoPath: string): BranchSyncService
  /** Ends every run, and settles when they have cleaned up. */
  dispose(): Promise<void>
}

export function createBranchSyncs(parts: BranchSyncParts): BranchSyncs {
  /** The runs of each working copy. */
  const runs = new Map<string, Set<AbortController>>()
  const ends = new Set<Promise<unknown>>()
  /** The last failures, by working copy and branch. */
  const failures = new Map<string, SyncRunFailure>()
  const failureKey = ({ repoPath, branch }: BranchPlace) => `${repoPath}\0${branch}`
  let isDisposed = false

  async function run(repoPath: string, params: SyncRunParams): Promise<SyncRunResult> {
    const controller = new AbortController()
    if (isDisposed) controller.abort()
    const started = runs.getOrInsertComputed(repoPath, () => new Set())
    started.add(controller)
    try {
      const place = await locateBranch(parts, repoPath, params.branch)
      const startedAt = Date.now()
      const result = await whileLocked(place, async () => {
        failures.delete(failureKey(place))
        const head = await place.readTip()
        const outcome = await runSync(parts, place, params, controller.signal)
        // Before the branch is free again: whoever waits for that looks at the status then.
        if (outcome.status === 'failed' && head) failures.set(failureKey(place), { result: outcome, head })
        return outcome
      })
      if (!result.applied) return result
      trackApply(startedAt, 'success')
      return { ...result, ...(await pushAfterSyncApply(parts, place)) }
    } finally {
      started.delete(controller)
      if (started.size === 0) runs.delete(repoPath)
    }
  }

  const trackApply = (startedAt: number, outcome: 'success' | 'failed') =>
    parts.track?.('branchSyncApplied', {
      feature: 'ai-sync',
      source: 'manual',
      outcome,
      durationMs: Date.now() - startedAt,
    })

  async function apply(repoPath: string, branch?: string, resultSha?: string, pushAfterUpdate?: boolean) {
    const startedAt = Date.now()
    try {
      const place = await locateBranch(parts, repoPath, branch)
      await whileLocked(place, () => applyPrepared(parts, place, { resultSha, pushAfterUpdate }))
      trackApply(startedAt, 'success')
      return await pushAfterSyncApply(parts, place)
    } catch (err) {
      trackApply(startedAt, 'failed')
      throw err
    }
  }

  async function undoApply(repoPath: string, branch?: string, expectedResultSha?: string) {
    const place = await locateBranch(parts, repoPath, branch)
    parts.logger.info(`undoApply: branch=${place.branch}`)
    await whileLocked(place, () => undoApplied(parts, place, expectedResultSha))
  }

  async function abort(repoPath: string, branch?: string) {
    parts.logger.info('abort: starting')
    const place = await locateBranch(parts, repoPath, branch).catch(() => undefined)
    if (!place) return parts.logger.info('abort: branch resolution failed (detached HEAD?)')
    parts.logger.info(`abort: branch=${place.branch}, cleaning scratch worktree, review ref and state`)
    await whileLocked(place, () => dropSync(place))
    failures.delete(failureKey(place))
    parts.logger.info('abort: done')
  }

  async function landed(repository: RepositoryHandle, requested?: string): Promise<BranchLanded | null> {
    const target = await resolveSyncTarget(repository, requested, undefined)
    const { head, tip } = target ? await resolveEndsNow(repository, 'HEAD', target) : {}
    const current = head && tip && (await repository.branches.getCurrentBranchReference())
    const branch = current ? await repository.branches.getBranch(current.name) : undefined
    if (!head || !tip || !branch || branch.detached || target === branch.name || target === branch.upstream?.name)
      return null
    const landing = await repository.landed.findUnlanded(head, tip)
    // Nobody is told of a branch that has landed on the strength of an unknown.
    if (landing.is !== 'landed') return null
    if (landing.how !== 'contained') return { confidence: 'high' }
    return head !== tip && branch.upstream?.missing ? { confidence: 'highest' } : null
  }

  async function review(repoPath: string, named?: string): Promise<SyncReview | null> {
    const { stateFolder, branch } = await locateBranch(parts, repoPath, named)
    const state = await readSyncState(stateFolder, branch)
    return state ? readSyncReview(stateFolder, branch, state.result.newSha) : null
  }

  const operation = <Args extends unknown[], Result>(
    work: (repo: RepositoryHandle, ...args: Args) => Promise<Result>,
  ) => repositoryOperation(parts.lib, work)
  const operations = {
    run: operation((repo, params: SyncRunParams) => {
      const running = run(repo.path, params)
      const end = running.catch(() => {}).finally(() => ends.delete(end))
      ends.add(end)
      return running
    }),
    status: operation(async (repo, branch?: string) => {
      const place = await locateBranch(parts, repo.path, branch)
      const status = await readSyncStatus(parts, place)
      const failure = status.locked ? undefined : failures.get(failureKey(place))
      return { ...status, ...(failure && { failure }) }
    }),
    review: operation((repo, branch?: string) => review(repo.path, branch)),
    apply: operation((repo, ...rest: Parameters<BranchSyncService['apply']>) => apply(repo.path, ...rest)),
    undoApply: operation((repo, ...rest: Parameters<BranchSyncService['undoApply']>) => undoApply(repo.path, ...rest)),
    abort: operation((repo, branch?: string) => abort(repo.path, branch)),
    detect: operation(detectSync),
    landed: operation(landed),
    landedOnTarget: operation(readLandedOnTarget),
    conflictPreview: operation(previewConflicts),
  }

  function stop(repoPath: string) {
    for (const controller of runs.get(repoPath) ?? []) controller.abort()
  }

  return {
    open: (repoPath) => ({
      run: (params) => operations.run(repoPath, params),
      stop: () => stop(parts.lib.forRepo(repoPath).path),
      status: (branch) => operations.status(repoPath, branch),
      review: (branch) => operations.review(repoPath, branch),
      apply: (...rest) => operations.apply(repoPath, ...rest),
      undoApply: (...rest) => operations.undoApply(repoPath, ...rest),
      rollback: (branch) => operations.undoApply(repoPath, branch),
      abort: (branch) => operations.abort(repoPath, branch),
      detect: (...args) => operations.detect(repoPath, ...args),
      landed: (target) => operations.landed(repoPath, target),
      landedOnTarget: (target) => operations.landedOnTarget(repoPath, target),
      conflictPreview: (...args) => operations.conflictPreview(repoPath, ...args),
    }),
    async dispose() {
      isDisposed = true
      for (const repoPath of runs.keys()) stop(repoPath)
      await Promise.all(ends)
    },
  }
}
