// The optimizations that make `git status` faster through a setting.
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { applyLever, levers, reconcilePendingConfigChangesUnlocked, restoreSetting } from './levers.ts'
import type { MaintainedRepository } from './maintained-repository.ts'
import { probeConfig } from './setting-probes.ts'
import { repositoryKeys } from '#backend/git/records/qm-keys.ts'

/**
 * The implementations below take the marker lock themselves, so call them without holding it.
 */
export interface Optimization {
  /** Answers whether Orvane has it applied now. */
  apply(repo: MaintainedRepository): Promise<boolean>
  revert(repo: MaintainedRepository): Promise<unknown>
}

const { untrackedCacheNotApplicable, fsmonitorNotApplicable } = repositoryKeys

/**
 * Settling and work share one hold of the lock, so no other process that respects it can leave a
 * new pending change in between.
 */
const reconciled = <Result>(repo: MaintainedRepository, work: () => Promise<Result>) =>
  repo.withMarkerLock(async () => {
    await reconcilePendingConfigChangesUnlocked(repo)
    return work()
  })

const isMarked = async (repo: MaintainedRepository, key: string) => (await repo.readMarker(key)) === 'true'

/**
 * Returns false so that `apply` can pass it straight on. The record spares later calls the slow or
 * futile attempt.
 */
async function markNotApplicable(repo: MaintainedRepository, key: string): Promise<false> {
  await repo.writeMarker(key, 'true')
  return false
}

/** Git's own test, which takes several seconds. Any failure but its "no" says nothing about the file system. */
async function supportsUntrackedCache(repo: MaintainedRepository): Promise<boolean> {
  const { exitCode } = await repo.run(['update-index', '--test-untracked-cache'], {
    expectedExitCodes: [1],
    priority: 'background',
  })
  return exitCode === 0
}

const isUntrackedCacheConfigured = async (repo: MaintainedRepository) =>
  (await probeConfig(repo)).untrackedCacheConfigured

export const untrackedCache: Optimization = {
  async apply(repo) {
    // The cheap checks come first because the test that follows is slow.
    if ((await isUntrackedCacheConfigured(repo)) || (await isMarked(repo, untrackedCacheNotApplicable))) return false
    if (!(await supportsUntrackedCache(repo))) return markNotApplicable(repo, untrackedCacheNotApplicable)
    // The test ran outside the lock, as others give up waiting after 150 tries 100 ms apart, about
    // 15 seconds. The setting is therefore looked up again inside, in case the person has decided
    // meanwhile.
    return reconciled(repo, async () => {
      if (await isUntrackedCacheConfigured(repo)) return false
      await applyLever(repo, levers.untrackedCache)
      return true
    })
  },
  revert: (repo) => repo.withMarkerLock(() => restoreSetting(repo, levers.untrackedCache)),
}

export const manyFiles: Optimization = {
  async apply(repo) {
    // Many-files mode turns the untracked cache on, unless the person has decided about that.
    const needsTest = !(await isUntrackedCacheConfigured(repo))
    if (needsTest && (await isMarked(repo, untrackedCacheNotApplicable))) return false
    // A negative result is only remembered here and acted on under the lock, where the setting is
    // read again.
    const isUnsupported = needsTest && !(await supportsUntrackedCache(repo))
    return reconciled(repo, async () => {
      const isOn = parseGitBoolean(await repo.getLocalConfig(levers.manyFiles.configKey))
      // On without a marker means the person's own choice, which is left alone. With the marker it
      // continues, so an earlier attempt that stopped after the first lever can still reach
      // skipHash.
      if (isOn && !(await repo.readMarker(levers.manyFiles.markerKey))) return false
      // If the untracked cache has been configured since the test, that value wins over many-files
      // mode and the test no longer matters.
      if (isUnsupported && !(await isUntrackedCacheConfigured(repo)))
        return markNotApplicable(repo, untrackedCacheNotApplicable)
      await applyLever(repo, levers.manyFiles)
      if (await repo.context.git.supports('git:index:skipHash')) await applyLever(repo, levers.skipHash)
      return true
    })
  },
  revert: (repo) =>
    repo.withMarkerLock(async () => {
      if (!(await repo.readMarker(levers.manyFiles.markerKey))) return
      // The manyFiles marker guards this whole step, so its setting is restored last. If restoring
      // skipHash fails, the marker is still there and a later revert can try again.
      await restoreSetting(repo, levers.skipHash)
      await restoreSetting(repo, levers.manyFiles)
    }),
}

export const fsmonitor: Optimization = {
  async apply(repo) {
    // Also true when the person has named a monitor program, which is then not replaced.
    if ((await probeConfig(repo)).fsmonitor || (await isMarked(repo, fsmonitorNotApplicable))) return false
    const { stdout, stderr } = await repo.runQuietly(['fsmonitor--daemon', 'status'])
    // The text decides, not the exit code, because `status` also exits with an error when the
    // daemon is merely not running.
    if (/not supported on this platform|is not a git command/i.test(stdout + stderr)) {
      Logger.warn(`FSMonitor daemon unsupported by this git build for '${repo.path}'; marking not-applicable`)
      return markNotApplicable(repo, fsmonitorNotApplicable)
    }
    const isApplied = await reconciled(repo, async () => {
      if ((await probeConfig(repo)).fsmonitor) return false
      await applyLever(repo, levers.fsmonitor)
      return true
    })
    // Runs after the lock is released, because a failed warm-up calls `revert`, which takes the
    // lock again.
    return isApplied && warmUpMonitor(repo)
  },
  async revert(repo) {
    // The daemon is stopped only if a setting was restored, and after that, since a git command
    // could otherwise start it again. Cancelling no longer prevents the stop.
    if (await repo.withMarkerLock(() => restoreSetting(repo, levers.fsmonitor)))
      await repo.uncancellable.runQuietly(['fsmonitor--daemon', 'stop'])
  },
}

/** The first status starts the daemon. However that fails, the monitor is off again afterwards. */
async function warmUpMonitor(repo: MaintainedRepository): Promise<boolean> {
  const readStatus = async () => (await repo.runQuietly(['status', '--porcelain'])).exitCode
  let isWarm = false
  try {
    const exitCode = await readStatus()
    // A cancelled status says nothing about the monitor. Throwing here still reverts the setting,
    // but skips marking it not applicable.
    throwIfCancelled(repo.signal)
    isWarm = exitCode === 0
  } finally {
    if (!isWarm) await fsmonitor.revert(repo.uncancellable)
  }
  if (isWarm) return true
  // The monitor is off now, so this run serves as the control. Exit codes 128 and then 0 put the
  // blame on the monitor, which is marked; 128 twice means the repository itself has a problem, so
  // an error is thrown and a later attempt stays possible.
  const exitCode = await readStatus()
  if (exitCode !== 0)
    throw new Error(localize('Repository status fails independently of FSMonitor (git exited {0})', exitCode))
  Logger.warn(`FSMonitor failed to start for '${repo.path}'; reverting and marking not-applicable`)
  return markNotApplicable(repo, fsmonitorNotApplicable)
}
