/*
 * Turns git changes in a checkout into reports of pushes to the tasks bound to it. A change of a
 * fitting scope starts a timer for the checkout, and when it fires, a probe reads the pushed
 * commit and its reflog. The probe compares both with the baseline stored for each worktree,
 * replaces the baseline if it differs and passes the moves on. Probes with the same key must not
 * overlap, because two could start from one baseline and report the same push twice.
 */
import type { GitChangeScope } from '#common/git/change-scopes.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { PushWatcher } from '#backend/repos/discovery/push-watch.ts'
import type { TaskPush } from '#backend/storage/insights/recorders/push-observer.ts'
import type { CheckoutBinding } from './checkout-bindings.ts'

interface Baseline {
  sha: string | null
  /**
   * Null after a reflog that could not be read; the next comparison then searches for the sha
   * instead of counting entries.
   */
  logCount: number | null
}

/** The reflog of the pushed branch, beginning with the newest entry. */
type PushedHistory = readonly { sha: string; message: string }[]

type PushStep = TaskPush['moves'][number]['steps'][number]

const pushScopes: readonly GitChangeScope[] = ['refs', 'shared-refs', 'base-refs', 'all']

/**
 * The pushes between the baseline and a commit, the oldest first. A fetch also moves the branch, but counts as none.
 */
export function pushStepsSince(history: PushedHistory | undefined, baseline: Baseline, sha: string): PushStep[] {
  const fallback = baseline.sha === sha ? [] : [{ from: baseline.sha, to: sha }]
  if (history?.[0]?.sha !== sha) return fallback
  // Counting works only while the log has not become shorter. With c, b, c and a baseline of c at
  // count 1, two entries are new, whereas a search for c would stop at index 0 and miss both.
  const isCounted = baseline.logCount !== null && history.length >= baseline.logCount
  const added = isCounted
    ? history.length - baseline.logCount!
    : history.findIndex((entry) => entry.sha === baseline.sha)
  // A search that ends at index 0 is no failure: the baseline is still the newest entry, so no
  // steps result.
  if (isCounted ? added === 0 : added < 0) return fallback
  const entries = history.slice(0, added).reverse()
  return entries.flatMap(({ sha: to, message }, index) =>
    message.startsWith('update by push') ? [{ from: entries[index - 1]?.sha ?? baseline.sha, to }] : [],
  )
}

/** Tells tasks about pushes from their checkouts, whoever pushed. */
export function createTaskActivityPushWatcher({
  checkoutBindings,
  readPushedSha,
  readPushedHistory,
  baselines,
  onPushed,
  logger,
  debounceMs = 1000,
}: {
  checkoutBindings: (checkoutPath: string) => Promise<CheckoutBinding>
  readPushedSha: (checkoutPath: string) => Promise<string | null>
  readPushedHistory: (checkoutPath: string) => Promise<PushedHistory>
  baselines: {
    get(worktreeId: string): Baseline | undefined
    set(worktreeId: string, sha: string | null, logCount: number | null): void
  }
  onPushed: (taskId: string, push: TaskPush) => void
  logger: ScopedLogger
  debounceMs?: number
}): PushWatcher {
  const timers = new Map<string, NodeJS.Timeout>()
  const running = new Set<string>()
  let isDisposed = false

  async function probe(checkoutPath: string): Promise<void> {
    const { worktreeIds, taskIds } = await checkoutBindings(checkoutPath)
    if (taskIds.length === 0) return
    const sha = await readPushedSha(checkoutPath)
    if (isDisposed) return
    // An unreadable reflog does not end the probe: a changed sha is still reported, as one step.
    const history = await readPushedHistory(checkoutPath).catch((err: unknown) => {
      logger.debug('push history unreadable', { checkoutPath, err })
      return undefined
    })
    if (isDisposed) return
    const logCount = history?.length ?? null
    const moves = worktreeIds.flatMap((worktreeId) => {
      const baseline = baselines.get(worktreeId)
      if (baseline?.sha !== sha || baseline.logCount !== logCount) baselines.set(worktreeId, sha, logCount)
      // The first sight of a worktree only stores its baseline, since there is nothing to compare
      // with.
      if (!baseline) return []
      const steps = sha === null ? [] : pushStepsSince(history, baseline, sha)
      // A fetch gives a move without steps, while a branch pushed away and back gives steps
      // although its sha is the same.
      return baseline.sha !== sha || steps.length > 0 ? [{ worktreeId, from: baseline.sha, steps }] : []
    })
    if (moves.length > 0) for (const taskId of taskIds) onPushed(taskId, { moves, sha, at: Date.now() })
  }

  function schedule(key: string, checkoutPath: string): void {
    if (isDisposed || timers.has(key)) return
    function fire() {
      // Removed before the probe starts, so that a change during the probe can set a new timer.
      timers.delete(key)
      if (running.has(key)) return schedule(key, checkoutPath)
      running.add(key)
      probe(checkoutPath)
        .catch((err: unknown) => logger.debug('push probe failed', { checkoutPath, err }))
        .finally(() => running.delete(key))
    }
    timers.set(key, setTimeout(fire, debounceMs).unref())
  }

  return {
    onGitChanged(checkoutPath, scopes) {
      if (scopes.some((scope) => pushScopes.includes(scope))) schedule(realPathSoFar(checkoutPath), checkoutPath)
    },
    dispose() {
      isDisposed = true
      for (const timer of timers.values()) clearTimeout(timer)
    },
  }
}
