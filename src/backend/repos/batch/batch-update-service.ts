/*
 * Plans and runs updates for many branches of a repository, and later pushes or rolls back single
 * items of a finished run. A run reserves its repository, resolves its targets, answers with a
 * snapshot and goes on in the background, changing the shared run object and emitting a copy after
 * each step. Callers and listeners get clones, so the objects in the maps change only here.
 * Pushing, rolling back and dismissing need a completed run.
 */
import { randomUUID } from 'node:crypto'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import {
  standsOn,
  type BatchPlanItem,
  type BatchUpdateItem,
  type BatchUpdateOptions,
  type BatchUpdateRun,
} from '#common/git/batch-update.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { describeTarget, planItem, resolveTargets, type BatchTarget } from './plan.ts'
import type { BatchSettings, BatchUpdatePorts } from './ports.ts'
import { assertUnmoved, batchRefusal, labelOf, pushLeased, updateItem } from './update-item.ts'

/** Brings many worktrees and branches of one repository up to date with their bases. Runs live in memory only. */
export interface BatchUpdateService {
  planBatchUpdate: (repoId: string, ids: readonly string[], options?: BatchUpdateOptions) => Promise<BatchPlanItem[]>
  /** Answers at once; the items then run one after another. */
  runBatchUpdate: (repoId: string, ids: readonly string[], options?: BatchUpdateOptions) => Promise<BatchUpdateRun>
  /** @uncalled */
  getBatchUpdateRun: (runId: string) => BatchUpdateRun | null
  /** Null once it was dismissed. */
  getLatestBatchUpdateRun: (repoId: string) => BatchUpdateRun | null
  pushItem: (runId: string, itemId: string) => Promise<void>
  rollbackItem: (runId: string, itemId: string) => Promise<void>
  dismissRun: (runId: string) => void
}

const maxPlansAtOnce = 4
const keptCompletedRuns = 20

/**
 * Carries the id of the run in progress, so the caller can look that run up instead of starting
 * another.
 */
class BatchUpdateInProgressError extends CodedError {
  override name = 'BatchUpdateInProgressError'

  constructor(repoId: string, runId: string) {
    const message = 'A batch update of this repository is still running. Wait for it to finish.'
    super('batch-update-in-progress', message, { kind: 'conflict', data: { repoId, runId } })
  }
}

const noLongerAvailable = () =>
  new CodedError('batch-update-gone', 'This batch update is no longer available.', { kind: 'not-found' })

const toPendingItem = (target: BatchTarget): BatchUpdateItem => ({
  ...describeTarget(target),
  status: 'pending',
  reason: null,
  message: null,
  beforeSha: null,
  afterSha: null,
  push: 'not-requested',
  rollback: null,
  rolledBack: false,
})

export function createBatchUpdateService(ports: BatchUpdatePorts): BatchUpdateService {
  /** The oldest first. */
  const runs = new Map<string, BatchUpdateRun>()
  // Repository id to the id of its run in progress. An entry left behind would block that
  // repository for good, so each way out of a run has to delete it.
  const runningIds = new Map<string, string>()
  // The newest run of each repository. `prune` spares it until it is dismissed, however old it is.
  const latestRuns = new Map<string, BatchUpdateRun>()
  // Items with a push or rollback under way. Membership goes by object identity, so the items in
  // `runs` must be changed in place and not replaced.
  const heldItems = new WeakSet<BatchUpdateItem>()

  function emit(run: BatchUpdateRun) {
    try {
      ports.emit(structuredClone(run))
    } catch {
      // A listener's failure must not stop a run between two of its branches.
    }
  }

  function settingsOf(repoId: string, options: BatchUpdateOptions = {}): BatchSettings {
    const preferred = ports.syncPreferences(repoId)
    // An explicit `push: false` in the request wins over a preference of true, since `??` passes
    // over only null and undefined. Publishing has no preference and must be asked for.
    return {
      operation: options.operation ?? preferred.operation ?? 'rebase',
      push: options.push ?? preferred.push ?? false,
      publish: options.publish ?? false,
      pushTargets: options.pushTargets,
    }
  }

  function prune() {
    // The map keeps insertion order, so the slice takes the oldest. With 23 completed runs it
    // looks at the first 3, and keeps those that are still the undismissed latest of their
    // repository.
    const completed = [...runs.values()].filter(({ state }) => state === 'completed')
    for (const run of completed.slice(0, -keptCompletedRuns))
      if (run.dismissed || latestRuns.get(run.repoId) !== run) runs.delete(run.id)
  }

  async function runItems(run: BatchUpdateRun, targets: readonly BatchTarget[], settings: BatchSettings) {
    for (const [at, target] of targets.entries()) {
      // `run.items` was mapped from `targets`, so the same index means the same item in both.
      const item = run.items[at]!
      if (target.branch === undefined && !target.worktree) Object.assign(item, { status: 'skipped', reason: 'gone' })
      else {
        item.status = 'running'
        emit(run)
        // A failure ends this item and not the run. If it escaped, the run would stay `running`
        // and its repository reserved.
        await updateItem(ports, target, item, settings).catch((err: unknown) =>
          Object.assign(item, { status: 'failed', message: errorMessage(err) }),
        )
      }
      emit(run)
    }
    // The run is completed and its repository released before the last emit, so a listener may
    // start the next run right away.
    Object.assign(run, { state: 'completed', finishedAt: new Date().toISOString() })
    runningIds.delete(run.repoId)
    emit(run)
  }

  function requireCompleted(runId: string): BatchUpdateRun {
    const run = runs.get(runId)
    if (!run) throw noLongerAvailable()
    if (run.state !== 'completed') throw batchRefusal('The batch update is still running.')
    return run
  }

  function requireItem(runId: string, itemId: string) {
    const item = runs.get(runId)?.items.find(({ worktreeId }) => worktreeId === itemId)
    if (!item) throw noLongerAvailable()
    const refusal = (text: string) => batchRefusal(`${labelOf(item)} ${text}`)
    // `updated` is the rollback record of an updated item, with the path and branch to work on,
    // and falsy for an item in any other state.
    return { run: requireCompleted(runId), item, refusal, updated: item.status === 'updated' && item.rollback }
  }

  async function holding(run: BatchUpdateRun, item: BatchUpdateItem, work: () => Promise<Partial<BatchUpdateItem>>) {
    // No await lies between the callers' checks, this test and the hold, so of two requests for
    // the same item the second is refused. A push and a rollback exclude each other in the same
    // way. If `work` throws, the item stays as it was and nothing is emitted.
    if (heldItems.has(item)) throw batchRefusal(`${labelOf(item)} is already being updated.`)
    heldItems.add(item)
    try {
      Object.assign(item, await work())
    } finally {
      heldItems.delete(item)
    }
    emit(run)
  }

  return {
    async planBatchUpdate(repoId, ids, options) {
      const settings = settingsOf(repoId, options)
      const targets = await resolveTargets(ports, repoId, ids)
      // Waits for all the plans even if one fails; the first failure in item order is then raised.
      const plans = await mapSettledWithConcurrency(targets, maxPlansAtOnce, (one) => planItem(ports, one, settings))
      const items = plans.map((plan) => {
        if (plan.status === 'rejected') throw plan.reason
        return plan.value.item
      })
      // What is level with a branch that gets commits falls behind it, and so does what stands on that.
      const due = items.filter(({ verdict }) => verdict === 'will-update')
      // The loop also visits what is appended to `due` on the way. Say A is 3 behind, B is level
      // and stands on A, and C is level and stands on B: B is planned again with 3 coming commits
      // and joins `due`, then C follows through B. An item that is now behind is not planned
      // again, so the loop ends.
      for (const below of due) {
        for (const [at, level] of items.entries()) {
          if (!standsOn(level, below) || level.reason || level.behind > 0) continue
          const { item } = await planItem(ports, targets[at]!, settings, below.behind)
          items[at] = item
          if (item.verdict === 'will-update') due.push(item)
        }
      }
      return items
    },

    async runBatchUpdate(repoId, ids, options) {
      const runningId = runningIds.get(repoId)
      if (runningId) throw new BatchUpdateInProgressError(repoId, runningId)
      const id = randomUUID()
      // Reserved before the first await, so a second request that arrives while the targets are
      // being resolved is refused.
      runningIds.set(repoId, id)
      try {
        const settings = settingsOf(repoId, options)
        const targets = await resolveTargets(ports, repoId, ids)
        const run: BatchUpdateRun = {
          id,
          repoId,
          operation: settings.operation,
          push: settings.push,
          ...(settings.publish && { publish: true }),
          state: 'running',
          startedAt: new Date().toISOString(),
          finishedAt: null,
          items: targets.map(toPendingItem),
          dismissed: false,
        }
        // Set before `prune`, so the repository's former latest run loses its protection and can
        // be dropped now.
        latestRuns.set(repoId, run)
        runs.set(id, run)
        prune()
        emit(run)
        // Copied before `runItems` starts, because that runs up to its first await at once and may
        // already mark the first item as running.
        const started = structuredClone(run)
        void runItems(run, targets, settings)
        return started
      } catch (err) {
        // Only a failed setup gets here. Once the items run, `runItems` releases the repository
        // itself.
        runningIds.delete(repoId)
        throw err
      }
    },

    getBatchUpdateRun: (runId) => structuredClone(runs.get(runId)) ?? null,

    getLatestBatchUpdateRun(repoId) {
      const run = latestRuns.get(repoId)
      return run && !run.dismissed ? structuredClone(run) : null
    },

    async pushItem(runId, itemId) {
      const { run, item, refusal, updated } = requireItem(runId, itemId)
      // An item whose push was already sent, rejected or found impossible during the run is
      // refused too.
      if (!updated || item.push !== 'not-requested') throw refusal('has no push to send.')
      if (!item.upstream) throw refusal('has no upstream to push to.')
      if (item.rolledBack) throw refusal('was rolled back.')
      await holding(run, item, async () => {
        const { beforeSha, afterSha } = item
        if (!beforeSha || !afterSha) throw batchRefusal('The update source is unavailable.')
        await assertUnmoved(ports, updated.repoPath, item)
        // The lease is taken now and not reused from the run, so it describes the remote at the
        // time of this push.
        const capture = await ports.capturePush(updated.repoPath, updated.branch, afterSha, run.operation, beforeSha)
        if (capture.outcome !== 'ready') throw batchRefusal(capture.error)
        await pushLeased(ports, updated.repoPath, capture.lease, afterSha, run.operation)
        return { push: 'pushed' }
      })
    },

    async rollbackItem(runId, itemId) {
      const { run, item, refusal, updated } = requireItem(runId, itemId)
      if (!updated) throw refusal('has nothing to roll back.')
      if (item.rolledBack) throw refusal('was rolled back.')
      await holding(run, item, async () => {
        // `afterSha` is null if the tip could not be read after the update; the rollback then goes
        // ahead without an expected result.
        await ports.sync(updated.repoPath).rollback(updated.branch, item.afterSha ?? undefined)
        return { rolledBack: true }
      })
    },

    dismissRun(runId) {
      const run = requireCompleted(runId)
      // The run can still be found by its id until it is pruned, but no longer as the latest.
      run.dismissed = true
      emit(run)
    },
  }
}
