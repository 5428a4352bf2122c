/*
 * Turns breadcrumbs in a folder into requests for a reconcile, in two ways that share no state.
 * The watch reacts to folder events: `arm` attaches it, an event starts a short timer, and the end
 * of that timer calls `reconcile`. A watch that is lost or can't be attached is tried again after
 * a longer delay. The turn-end check lists the folder itself and asks only for the repositories
 * that new names lead to.
 */
import { mkdirSync } from 'node:fs'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { watchFolder } from '../watch/plain-watch.ts'

const sweepDelayMs = 300
const rearmDelayMs = 5000

interface BreadcrumbWatchOptions {
  breadcrumbDir: string
  reconcile: () => Promise<void>
  isReconcileInFlight: () => boolean
  logger: ScopedLogger
}

/** Asks for a sweep when a session's git hook leaves a breadcrumb. */
export function createBreadcrumbWatch({
  breadcrumbDir,
  reconcile,
  isReconcileInFlight,
  logger,
}: BreadcrumbWatchOptions) {
  let sweepTimer: NodeJS.Timeout | undefined
  let rearmTimer: NodeJS.Timeout | undefined
  let close: (() => void) | undefined
  let disposed = false

  function scheduleSweep() {
    // Later events join the running timer and don't push it back, so a burst gives one sweep, 300
    // ms after its first event.
    sweepTimer ??= setTimeout(() => {
      sweepTimer = undefined
      // The running reconcile may have passed this breadcrumb already, so the request waits
      // another round and isn't dropped.
      if (isReconcileInFlight()) scheduleSweep()
      else reconcile().catch((err: unknown) => logger.warn('breadcrumb-triggered reconcile failed', { err }))
    }, sweepDelayMs).unref()
  }

  function scheduleRearm(message: string, err: unknown) {
    logger.warn(message, { err })
    rearmTimer ??= setTimeout(() => {
      // Cleared before `arm`, so that a failed attach can set it again. Set afterwards, it means
      // that the watch isn't up yet.
      rearmTimer = undefined
      arm()
      // Nobody saw what was left meanwhile.
      if (!rearmTimer) scheduleSweep()
    }, rearmDelayMs).unref()
  }

  function arm(): void {
    if (disposed) return
    try {
      mkdirSync(breadcrumbDir, { recursive: true, mode: 0o700 })
      close = watchFolder(breadcrumbDir, {
        onEvent: scheduleSweep,
        onLost: (err) => scheduleRearm('breadcrumb watch error; re-arming', err),
      })
    } catch (err) {
      scheduleRearm('breadcrumb watch attach failed; will retry', err)
    }
  }

  return {
    arm,
    dispose(): void {
      disposed = true
      clearTimeout(sweepTimer)
      clearTimeout(rearmTimer)
      close?.()
    },
  }
}

interface TurnEndCheckOptions<Turn> {
  listNames: () => Promise<string[] | undefined>
  creatorOf: (name: string) => Promise<string | undefined>
  sessionRepoId: (sessionId: string) => string | undefined
  checkoutRepoId: (turn: Turn) => string | undefined
  reconcile: (request: { repoIds: string[] }) => Promise<void>
  logger: ScopedLogger
}

/** For breadcrumbs that the watch missed. Each asks for one sweep; one that was handled is gone from the folder. */
export function createTurnEndBreadcrumbCheck<Turn>(options: TurnEndCheckOptions<Turn>) {
  let noted = new Set<string>()

  async function check(turn: Turn) {
    const names = await options.listNames()
    if (!names) return
    const fresh = names.filter((name) => !noted.has(name))
    // Replaced, not extended: after `a`, a listing of `a` and `b` makes only `b` fresh, and a name
    // that left counts as fresh if it returns. Done before the next await, so an overlapping check
    // doesn't take the same names.
    noted = new Set(names)
    const repoIds = new Set<string>()
    for (const name of fresh) {
      const creator = await options.creatorOf(name)
      // The creator's repository wins; the checkout of the ended turn stands in when there is no
      // creator or its session has no repository.
      const repoId = (creator && options.sessionRepoId(creator)) || options.checkoutRepoId(turn)
      if (repoId) repoIds.add(repoId)
    }
    if (repoIds.size > 0) await options.reconcile({ repoIds: [...repoIds] })
  }

  return {
    onTurnEnded: (turn: Turn): Promise<void> =>
      check(turn).catch((err: unknown) => options.logger.warn('turn-end breadcrumb check failed', { err })),
  }
}
