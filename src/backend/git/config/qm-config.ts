/*
 * Serves the qm config from one cached map per common path, so that all worktrees of a repository
 * share a read. Reads wait for the cache's validation and for the migration of old keys;
 * `getQmConfigStrict` alone goes to the file each time. Writes of one key run in order, and the
 * cached state is updated only once the file has been written. After a reported change, the
 * reconciler set on `cache.qmConfig` reads the map again, compares it with the earlier snapshot
 * and notifies the host for the paths still open.
 */
import { existsSync } from 'node:fs'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { QmConfigSnapshot } from '../cache/qm-config-state.ts'
import { flattenGitMessage } from '../process/error-patterns.ts'
import { GitError } from '../process/errors.ts'
import type { SubProviderContext } from '../providers/context.ts'
import { isBranchMetadataKey } from '../records/branch.ts'
import { normalizeConfigKey, splitBranchKey } from './config-output.ts'
import { createQmConfigFile } from './qm-config-file.ts'
import type { GitConfig, GitDirReader, QmConfig, QmConfigMap, QmWriteOptions } from './types.ts'

/** The worktrees that reported a change, each with its close generation. */
interface ReconcileRun {
  /**
   * Set by each report and cleared just before a read, so a report that arrives during the read
   * causes another round.
   */
  pending: boolean
  paths: Map<string, number>
}

export function createQmConfig(context: SubProviderContext, config: GitConfig & GitDirReader): QmConfig {
  const { git, cache, provider } = context
  const storage = createQmConfigFile(context, config)
  const pendingWrites = new Map<string, { signature: string; promise: Promise<void> }>()
  const reconciles = new Map<string, ReconcileRun>()

  /** Without the cache's validation, which itself waits for a running reconcile. */
  async function readMap(path: string): Promise<QmConfigMap> {
    await storage.migrateQmConfigFromGitConfig(path)
    const commonPath = cache.getCommonPath(path)
    return cache.qmConfigMap.keyed.join(commonPath, '', async (controller) => {
      const file = await storage.locate(path)
      const map = file ? await storage.read(path, file) : { values: new Map<string, string>(), failed: true }
      // Those already waiting get the failed map, but it is not kept, so the next call reads the
      // file again. The second try in `reconcile` depends on this.
      if (map.failed) controller.invalidate()
      return map
    })
  }

  async function getQmConfigMap(path: string): Promise<QmConfigMap> {
    await cache.validateBeforeRead(path)
    const map = await readMap(path)
    // A failed map is empty, and as a snapshot it would make every key look removed.
    if (!map.failed) cache.qmConfig.ensureSnapshot(path, map.values)
    return map
  }

  async function write(path: string, key: string, value: string | undefined, options: QmWriteOptions): Promise<void> {
    const { throwOnError, skipInvalidation } = options
    // Without `throwOnError`, a write that can't be carried out ends quietly.
    const giveUp = (message: string) => {
      if (throwOnError) throw new Error(message)
    }
    git.assertPathTrusted(path)
    const file = await storage.locate(path)
    if (!file) return giveUp('Unable to locate Quillmere config storage')
    if (!(await storage.prepareFolder(file))) return giveUp('Unable to prepare Quillmere config storage')
    // Once the file exists, nothing is migrated any more.
    await storage.migrateQmConfigFromGitConfig(path)
    // The snapshot has to come before the write, as the file no longer holds the former value
    // afterwards.
    if (cache.qmConfig.needsSnapshot(path, key)) await getQmConfigMap(path)

    try {
      await storage.write(file, () => config.setConfigCore(path, key, value, { file, throwOnError: true }))
    } catch (err) {
      // What was not written must not be recorded as written.
      if (throwOnError) throw err
      Logger.error(err, `Failed to store '${key}' in '${file}'`)
      return
    }
    // Reached only after a successful write. The cached map goes first, so that whatever reads
    // after the steps below sees the new file.
    cache.deleteQmConfig(path, key, options)
    const named = splitBranchKey(key)
    if (named && isBranchMetadataKey(named.field)) {
      cache.qmConfig.patchBranchMetadata(path, [{ branch: named.branch, key: named.field, value }])
    }
    cache.qmConfig.recordWrite(path, key, value, { announce: !skipInvalidation })
  }

  async function runQmConfigSectionCommand(path: string, branch: string, ...args: string[]): Promise<boolean> {
    const failure = `Failed to update qm config section for '${branch}' in '${path}'`
    try {
      const { values, failed } = await getQmConfigMap(path)
      // Git fails on a section that doesn't exist, so having nothing to rename or remove counts as
      // success. After a failed read the values prove nothing, and git has to decide.
      if (!failed && !values.keys().some((key) => splitBranchKey(key)?.branch === branch)) return true
      const file = await storage.locate(path)
      // A repository that can't be located gives false, while a located file that doesn't exist
      // yet gives true, since it has no section to change.
      if (!file || !existsSync(file)) return file !== undefined
      try {
        await storage.write(file, () => git.run({ cwd: path, runLocally: true }, 'config', '-f', file, ...args))
        return true
      } catch (err) {
        // An exit code means that git ran and refused, which is worth a warning. Other errors go
        // to the outer catch, and both ways end in false.
        if (!(err instanceof GitError) || err.exitCode === undefined) throw err
        Logger.warn(`${failure}: git config exited ${err.exitCode} \u00b7 ${flattenGitMessage(err.stderr ?? '')}`)
      } finally {
        // The command edits the file without going through `write`, so the cached state has to be
        // told here, also after a failure.
        cache.qmConfig.handleChanged(path)
      }
    } catch (err) {
      Logger.error(err, failure)
    }
    return false
  }

  async function reconcile(commonPath: string, run: ReconcileRun, snapshot: QmConfigSnapshot | undefined) {
    // A path closed since its report has another close generation and drops out, even if it was
    // opened again.
    const openPaths = () =>
      [...run.paths].flatMap(([path, at]) => (cache.getCloseGeneration(path) === at ? [path] : []))
    try {
      // Each further round compares with the snapshot as the previous round left it, so a change
      // is not announced twice. `continue` also passes through this step.
      for (let prior = snapshot; run.pending; prior = cache.qmConfig.getSnapshot(commonPath)) {
        run.pending = false
        const [path] = openPaths()
        if (path === undefined) break
        let map = await readMap(path)
        if (map.failed) map = await readMap(path)
        if (map.failed) throw new Error(`Failed to read the qm config through '${path}'`)
        // The paths may all have been closed during the read, and then nothing is compared or
        // announced.
        if (openPaths().length === 0) break
        if (!cache.qmConfig.reconcileMap(path, prior, map.values)) continue
        for (const each of openPaths()) provider.notifyHost(each, ['qmConfig'])
      }
      return 'reconciled'
    } catch (err) {
      Logger.log('warn', undefined, `Failed to reconcile qm config for '${commonPath}'`, err)
      return 'failed'
    } finally {
      // When the loop ends because `pending` is false, no await lies between that check and this
      // removal. A report therefore either finds the run and is served by it, or starts a new one.
      reconciles.delete(commonPath)
    }
  }

  cache.qmConfig.reconciler = function reconcileQmConfig(path, snapshot) {
    const commonPath = cache.getCommonPath(path)
    const running = reconciles.get(commonPath)
    const run = running ?? { pending: true, paths: new Map<string, number>() }
    reconciles.set(commonPath, run)
    run.pending = true
    run.paths.set(path, cache.getCloseGeneration(path))
    // Without this, `readMap` could answer from the map read before the change.
    cache.deleteQmConfigMap(path)
    // Only the first report gets the outcome. Later ones join the run through `pending` and
    // `paths` and are told `deferred`.
    return running ? 'deferred' : reconcile(commonPath, run, snapshot)
  }

  return {
    getQmConfigMap,
    runQmConfigSectionCommand,

    getQmConfig: async (path, key) => (await getQmConfigMap(path)).values.get(normalizeConfigKey(key)),

    async getQmConfigRegex(path, regex) {
      // Tested against the normalized keys of the map, so the pattern has to use that form.
      const pattern = new RegExp(regex)
      const { values } = await getQmConfigMap(path)
      return new Map([...values].filter(([key]) => pattern.test(key)))
    },

    async getQmConfigStrict(path, key) {
      await storage.migrateQmConfigFromGitConfig(path)
      const file = await storage.locate(path)
      if (!file) throw new Error('Unable to locate Quillmere config storage')
      const { values, failed } = await storage.read(path, file)
      if (failed) throw new Error('Unable to read Quillmere config')
      // An empty value counts as unset here, whereas `getQmConfig` returns it as it is.
      return values.get(normalizeConfigKey(key)) || undefined
    },

    setQmConfig(path, key, value, options = {}) {
      const id = `${cache.getCommonPath(path)}\0${key}`
      const signature = JSON.stringify([value, options.skipInvalidation?.toSorted(), options.throwOnError ?? false])
      const before = pendingWrites.get(id)
      // Only the newest waiting write is compared. After setting a, then b, then a again, the
      // third differs from b and is queued, so the file ends with a.
      if (before?.signature === signature) return before.promise
      const start = () => write(path, key, value, options)
      // Passing `start` twice lets this write run even if the one before it failed.
      const promise: Promise<void> = (before?.promise.then(start, start) ?? start()).finally(() => {
        // A later write may have taken the entry. Deleting it then would let the next write start
        // without waiting for that one.
        if (pendingWrites.get(id)?.promise === promise) pendingWrites.delete(id)
      })
      pendingWrites.set(id, { signature, promise })
      return promise
    },

    renameQmConfigBranchSection: (path, oldName, newName) =>
      runQmConfigSectionCommand(path, oldName, '--rename-section', `branch.${oldName}`, `branch.${newName}`),

    removeQmConfigBranchSection: (path, branch) =>
      runQmConfigSectionCommand(path, branch, '--remove-section', `branch.${branch}`),
  }
}
