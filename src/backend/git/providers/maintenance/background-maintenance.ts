/*
 * Switches git's scheduled maintenance on and off for a repository, and reads which repositories
 * the global configuration lists for it. Applying notes the earlier settings and the registered
 * path in markers before git changes anything; reverting reads those markers to put things back,
 * and clears them as it goes. Both run under the marker lock. The two cached lists live in the
 * closure, so callers of one instance share them.
 */
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { describePrior, restoreSetting, type RecordedSetting } from './levers.ts'
import { MaintainedRepository } from './maintained-repository.ts'
import type { Optimization } from './status-optimizations.ts'
import { appliedKey } from '#backend/git/records/qm-keys.ts'

/**
 * A list stored at 0 ms serves until 29,999 and is read anew from 30,000 on.
 */
const listLifetimeMs = 30_000
/** Holds the path that was registered. */
const registrationMarker = appliedKey('backgroundMaintenance')
/** `git maintenance start` writes these. */
const changedSettings: RecordedSetting[] = [
  { configKey: 'maintenance.auto', markerKey: appliedKey('maintenanceAuto') },
  { configKey: 'maintenance.strategy', markerKey: appliedKey('maintenanceStrategy') },
]

interface PathList {
  at: number
  paths: string[]
}

const stillFresh = (list: PathList | undefined) =>
  list && Date.now() - list.at < listLifetimeMs ? list.paths : undefined

/** Git's own scheduled maintenance, for which a repository is listed in the person's global configuration. */
export function createBackgroundMaintenance() {
  // One list for all repositories, since it comes from the global configuration.
  let registered: PathList | undefined
  // By common path, so that worktrees with the same one share an entry.
  const worktreePaths = new Map<string, PathList>()

  async function readRegisteredMaintenancePaths(repo: MaintainedRepository): Promise<string[]> {
    const known = stillFresh(registered)
    if (known) return known
    const output = await repo.readConfig(['--global', '--get-all', 'maintenance.repo'], (code) =>
      localize('Unable to read registered maintenance repos (git exited {0})', code),
    )
    // A blank line becomes an empty array, which `flatMap` drops. No entries give an empty list,
    // and that is cached too.
    registered = { at: Date.now(), paths: output.split('\n').flatMap((line) => line.trim() || []) }
    return registered.paths
  }

  /** The main worktree comes first. */
  async function resolveWorktreePaths(repo: MaintainedRepository): Promise<string[]> {
    const commonPath = repo.context.cache.getCommonPath(repo.path)
    const known = stillFresh(worktreePaths.get(commonPath))
    if (known) return known
    const { exitCode, stdout } = await repo.run(['worktree', 'list', '--porcelain'], { errors: 'ignore' })
    const paths = Array.from(stdout.matchAll(/^worktree (.+)$/gm), ([, path]) => path!.trim())
    // The fallback isn't cached, so the next call asks git again.
    if (exitCode !== 0 || repo.signal?.aborted || paths.length === 0) return [repo.path]
    worktreePaths.set(commonPath, { at: Date.now(), paths })
    return paths
  }

  /** The entries that name one of the paths now, as git spelled them. */
  async function findRegistrations(repo: MaintainedRepository, paths: readonly string[]): Promise<string[]> {
    // A cached list could still show an entry that was just removed, or miss one that another
    // process has added.
    registered = undefined
    // A folder that is gone has no real path and stands for itself.
    const realPaths = await Promise.all(paths.map((path) => realpath(path).catch(() => path)))
    const forms = new Set([...paths, ...realPaths].map((path) => normalizePath(path)))
    return (await readRegisteredMaintenancePaths(repo)).filter((entry) => forms.has(normalizePath(entry)))
  }

  async function startBackgroundMaintenance(repo: MaintainedRepository): Promise<boolean> {
    const paths = await resolveWorktreePaths(repo)
    if ((await findRegistrations(repo, paths)).length > 0) return false
    // The main worktree: a linked one may be deleted tomorrow.
    const path = paths[0]!
    // A marker left by an earlier attempt stays, since by now the setting may hold git's value and
    // not the person's.
    for (const setting of changedSettings)
      if (!(await repo.readMarker(setting.markerKey)))
        await repo.writeMarker(setting.markerKey, await describePrior(repo, setting))
    // Written before the run: the rollback below does nothing without it.
    await repo.writeMarker(registrationMarker, path)
    try {
      await repo.run(['maintenance', 'start'], { cwd: path, priority: 'background', notify: ['config'] })
      return true
    } catch (err) {
      // The cancellation that stopped the start must not stop the rollback too. If the rollback
      // fails, that is logged, and the first error is still the one raised.
      await revertBackgroundMaintenance(repo.uncancellable).catch((rollbackError: unknown) =>
        Logger.error(rollbackError, `Unable to roll back a partial 'maintenance start' for '${repo.path}'`),
      )
      throw err
    } finally {
      registered = undefined
    }
  }

  async function revertBackgroundMaintenance(repo: MaintainedRepository): Promise<void> {
    const marked = await repo.readMarker(registrationMarker)
    // Without a marker the registration is the person's own, and stays.
    if (marked === undefined) return
    // A marker of `true` names no path, so the main worktree is taken.
    const path = marked === 'true' ? (await resolveWorktreePaths(repo))[0]! : marked
    const { git } = repo.context
    // Git has to run inside the folder. For one that was deleted, the entry is removed directly
    // below.
    if ((await git.supports('git:maintenance')) && existsSync(path))
      await new MaintainedRepository(repo.context, path, repo.signal).runQuietly(['maintenance', 'unregister'])

    const left = await findRegistrations(repo, [path])
    // `--unset-all` takes out equal entries at once, so one run for each spelling is enough.
    for (const entry of new Set(left))
      await repo.runQuietly(['config', '--global', '--unset-all', '--fixed-value', 'maintenance.repo', entry])
    if (left.length > 0) {
      // Raised before the markers are cleared, so that a later revert can try again.
      if ((await findRegistrations(repo, [path])).length > 0)
        throw new Error(localize('Unable to unregister background maintenance'))
      Logger.warn(`Removed the global maintenance.repo entry for '${path}' directly`)
    }
    for (const setting of changedSettings) await restoreSetting(repo, setting)
    // Last, so that a failure above leaves the marker for another attempt. Settings restored by
    // then have lost theirs and are skipped.
    await repo.writeMarker(registrationMarker, undefined)
  }

  const optimization: Optimization = {
    // The lock isn't reentrant. The rollback therefore calls the plain revert function and not
    // this object's `revert`.
    apply: (repo) => repo.withMarkerLock(() => startBackgroundMaintenance(repo)),
    revert: (repo) => repo.withMarkerLock(() => revertBackgroundMaintenance(repo)),
  }
  return { optimization, readRegisteredMaintenancePaths, resolveWorktreePaths }
}
