/*
 * Ties the maintenance functions of the neighbouring modules to one sub-provider context and
 * offers them as a single object. Most methods wrap the given path and signal in a fresh
 * MaintainedRepository and hand that on, so what lives longer than a call is made once in the
 * factory: the commit-graph upkeep and the background maintenance. Applying or reverting an
 * optimization first settles config changes left pending under the marker lock, and only then lets
 * the chosen optimization do its work.
 */
import { isRecent } from '#common/schedules/recent.ts'
import type { SubProviderContext } from '../context.ts'
import { createBackgroundMaintenance } from './background-maintenance.ts'
import { getCapabilitiesCore, type OptimizationCapability, type OptimizationId } from './capabilities.ts'
import { createCommitGraphUpkeep, mayWriteCommitGraph, writeCommitGraph } from './commit-graph-file.ts'
import { reconcilePendingConfigChangesUnlocked } from './levers.ts'
import { MaintainedRepository } from './maintained-repository.ts'
import { isPartialClone, probeConfig, probeQmMarkers } from './setting-probes.ts'
import { reconcileSparseIndexMarkers, sparseIndex, type SparseIndexState } from './sparse-index.ts'
import { fsmonitor, manyFiles, untrackedCache } from './status-optimizations.ts'
import { repositoryKeys } from '#backend/git/records/qm-keys.ts'

type MaintenanceTask = 'commit-graph' | 'pack-refs' | 'incremental-repack' | 'loose-objects' | 'prefetch' | 'gc'

/** Keeps large repositories fast. It reverts only what it applied itself, and applies nothing unasked. */
export interface MaintenanceGitSubProvider {
  /** Whether the file was written. Throttled, and never fails. */
  ensureCommitGraph(path: string): Promise<boolean>
  /** @uncalled */
  writeCommitGraph(path: string, incremental: boolean, signal?: AbortSignal): Promise<void>
  /** Whether it ran. @uncalled */
  runMaintenanceTask(
    path: string,
    task: MaintenanceTask,
    options?: { auto?: boolean; cancellation?: AbortSignal },
  ): Promise<boolean>
  /** True for only one caller in the interval, across processes. @uncalled */
  claimMaintenancePass(path: string, minimumIntervalMs: number): Promise<boolean>

  /** @uncalled */
  getCapabilities(): Promise<OptimizationCapability[]>
  /** Whether Orvane has it applied now; false also where the person's own setting wins. @uncalled */
  applyOptimization(path: string, id: OptimizationId, signal?: AbortSignal): Promise<boolean>
  /** @uncalled */
  revertOptimization(path: string, id: OptimizationId, signal?: AbortSignal): Promise<void>
  /** @uncalled */
  reconcileSparseIndexMarkers(
    path: string,
    gitDir: string,
    enabled: boolean | undefined,
    signal?: AbortSignal,
  ): Promise<SparseIndexState>

  /** @uncalled */
  probeQmMarkers(path: string): ReturnType<typeof probeQmMarkers>
  /** @uncalled */
  probeConfig(path: string, signal?: AbortSignal): ReturnType<typeof probeConfig>
  /** @uncalled */
  isPartialClone(path: string, signal?: AbortSignal): Promise<boolean>
  getLocalConfig(path: string, key: string, signal?: AbortSignal): Promise<string | undefined>
  unsetLocalConfig(path: string, key: string, signal?: AbortSignal): Promise<void>
  /** @uncalled */
  readQmMarkerUncached(path: string, key: string, signal?: AbortSignal): Promise<string | undefined>
  readRegisteredMaintenancePaths(path: string, signal?: AbortSignal): Promise<string[]>
  resolveWorktreePaths(path: string, signal?: AbortSignal): Promise<string[]>
}

export function createMaintenanceSubProvider(context: SubProviderContext): MaintenanceGitSubProvider {
  const { git } = context
  // The signal is bound to the repository object, so two calls for one path can be cancelled
  // independently.
  const at = (path: string, signal?: AbortSignal) => new MaintainedRepository(context, path, signal)
  // One upkeep serves all calls of this sub-provider. Creating it inside the method would give
  // each call a new one with no memory of earlier calls.
  const ensureCommitGraph = createCommitGraphUpkeep()
  const background = createBackgroundMaintenance()
  // The keys have to match OptimizationId, because apply and revert pick their entry by the id
  // alone.
  const optimizations = {
    untrackedCache,
    fsmonitor,
    manyFiles,
    sparseIndex,
    backgroundMaintenance: background.optimization,
  }

  // The lock is already released when the repository is returned, as the optimizations take it
  // themselves. Another process can therefore change the settings in between, so what was settled
  // here is no substitute for a check under the later lock.
  async function reconciledAt(path: string, signal: AbortSignal | undefined) {
    const repo = at(path, signal)
    await repo.withMarkerLock(() => reconcilePendingConfigChangesUnlocked(repo))
    return repo
  }

  return {
    // No signal is passed, so a caller cannot cancel this one.
    ensureCommitGraph: (path) => ensureCommitGraph(at(path)),
    writeCommitGraph: (path, incremental, signal) => writeCommitGraph(at(path, signal), incremental),

    async runMaintenanceTask(path, task, { auto, cancellation } = {}) {
      const repo = at(path, cancellation)
      if (task === 'commit-graph') {
        // The commit graph goes through its own writer instead of `git maintenance`, so `auto` has
        // no effect on this task.
        if (!(await mayWriteCommitGraph(repo))) return false
        await writeCommitGraph(repo, false)
        return true
      }
      // Packing refs has a capability of its own; the other tasks share the general one. Without
      // it the answer is false and git is not started.
      if (!(await git.supports(task === 'pack-refs' ? 'git:maintenance:pack-refs' : 'git:maintenance'))) return false
      // This task works on the multi-pack index. An unset core.multipackindex counts as enabled,
      // so only a configured value that does not read as true stops it here.
      if (task === 'incremental-repack' && !(await probeConfig(repo)).multiPackIndexEnabled) return false
      // With `--auto` git itself decides whether the task is due, so true means that git ran, not
      // that it changed something.
      await repo.run(['maintenance', 'run', auto ? '--auto' : undefined, `--task=${task}`], { priority: 'background' })
      return true
    },

    claimMaintenancePass(path, minimumIntervalMs) {
      const repo = at(path)
      // Reading and writing the marker must happen under one lock, or two processes could both see
      // an old time and both claim the pass. With an interval of 3600000 ms and a marker from
      // 10:00, a caller at 10:30 gets false; one at 11:05 gets true and moves the marker.
      return repo.withMarkerLock(async () => {
        if (isRecent(Date.parse((await repo.readMarker(repositoryKeys.maintenanceLastRun)) ?? ''), minimumIntervalMs))
          return false
        // The time is recorded before the caller starts its work, so a pass that fails later still
        // uses up the interval.
        await repo.writeMarker(repositoryKeys.maintenanceLastRun, new Date().toISOString())
        return true
      })
    },

    getCapabilities: () => getCapabilitiesCore(git),

    async applyOptimization(path, id, signal) {
      const repo = await reconciledAt(path, signal)
      // An id that is unsupported or not listed gives false with no setting applied, though
      // pending changes have been settled by then.
      const isSupported = (await getCapabilitiesCore(git)).some((one) => one.id === id && one.supported)
      return isSupported && optimizations[id].apply(repo)
    },

    async revertOptimization(path, id, signal) {
      // Support is not checked here, so an optimization can still be undone after git has lost the
      // capability.
      await optimizations[id].revert(await reconciledAt(path, signal))
    },

    reconcileSparseIndexMarkers: (path, gitDir, enabled, signal) =>
      reconcileSparseIndexMarkers(at(path, signal), gitDir, enabled),
    probeQmMarkers: (path) => probeQmMarkers(at(path)),
    probeConfig: (path, signal) => probeConfig(at(path, signal)),
    isPartialClone: (path, signal) => isPartialClone(at(path, signal)),
    getLocalConfig: (path, key, signal) => at(path, signal).getLocalConfig(key),
    unsetLocalConfig: (path, key, signal) => at(path, signal).unsetLocalConfig(key),
    readQmMarkerUncached: (path, key, signal) => at(path, signal).readMarker(key),
    readRegisteredMaintenancePaths: (path, signal) => background.readRegisteredMaintenancePaths(at(path, signal)),
    resolveWorktreePaths: (path, signal) => background.resolveWorktreePaths(at(path, signal)),
  }
}
