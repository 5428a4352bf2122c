/*
 * Keeps the set of watched checkouts in line with what is wanted. Holds, leases, attendance and
 * catalog events all lead to `schedule`, and one delayed `recompute` then compares the wanted
 * checkouts with the present ones, closes what is no longer wanted and attaches what is new. The
 * state of a checkout is remembered before it closes and compared after the next attach, so that
 * changes in between are still announced. Changes of merge targets take a path of their own and
 * are announced directly.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { presenceLeaseMs, type DeclaredInterest } from '#common/git/interest.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { MergeTargetsChange } from '#backend/git/cache/qm-config-state.ts'
import { normalizePath } from '#backend/git/paths.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AttendanceGate } from './attendance.ts'
import { checkoutKey, createLingeringHolds } from './lingering-holds.ts'
import { createRememberedStates } from './remembered-states.ts'
import { listCheckoutsInUse, listWantedCheckouts } from './wanted-checkouts.ts'
import { WatchedCheckout, type WatchedCheckoutParts, type WatchWish } from './watched-checkout.ts'

interface WatchInterestParts extends WatchedCheckoutParts {
  db: AppDatabase
  /** Nothing is watched while nobody uses the back end. */
  attendance: AttendanceGate
  onAccessed: (checkoutPath: string) => void
}

const recomputeDelayMs = 50
const concurrentAttaches = 4

/**
 * Decides which checkouts are watched, and turns what is seen there into `git-changed`. One in use is watched for its git
 * state; one that somebody holds, with its working tree and a live summary too.
 */
export function createWatchInterest(parts: WatchInterestParts) {
  const { db, lib, events, logger, attendance, onAccessed } = parts
  const checkouts = new Map<string, WatchedCheckout>()
  const remembered = createRememberedStates(lib)
  // Keys already logged as unfollowable, so that repeated attempts log once; a successful attach
  // removes the key, and a later failure is logged again.
  const loggedUnfollowable = new Set<string>()
  const holds = {
    busy: createLingeringHolds({ onChange: schedule }),
    listed: createLingeringHolds({ onChange: schedule }),
  }
  const leases = new Map<string, { paths: readonly string[]; end: () => void }>()
  const stops = new DisposableStack()
  let timer: NodeJS.Timeout | undefined
  let inUseRepos = 0

  function schedule() {
    // A pending timer is kept, not restarted, so a burst of changes leads to one run 50 ms after
    // the first of them.
    if (!stops.disposed) timer ??= setTimeout(recompute, recomputeDelayMs).unref()
  }

  function readWanted(): Map<string, WatchWish> {
    const inUse = listCheckoutsInUse(db, holds.busy)
    // Counted before attendance is checked, so the number holds even while nothing is watched.
    inUseRepos = inUse.size
    if (!attendance.isAttended()) return new Map()
    return listWantedCheckouts({ db, isPathTrusted: lib.isPathTrusted }, inUse.values(), holds)
  }

  function recompute() {
    timer = undefined
    let wanted: Map<string, WatchWish>
    try {
      wanted = readWanted()
    } catch (err) {
      // The present watches stay as they are; the next scheduled run reads the catalog again.
      return logger.debug('watch interest could not read the catalog', { err })
    }
    for (const [key, checkout] of checkouts) {
      // One that could not be attached gets another try.
      if (wanted.has(key) && !checkout.closed && !checkout.unattached) continue
      // This has to come before `close`, which drops the handle: a checkout that is not attached
      // is not remembered.
      remembered.remember(key, checkout)
      checkout.close()
      checkouts.delete(key)
    }
    const added: [string, WatchedCheckout][] = []
    for (const [key, wish] of wanted) {
      if (checkouts.has(key)) checkouts.get(key)!.want(wish)
      else added.push([key, checkouts.getOrInsert(key, new WatchedCheckout(wish, parts))])
    }
    // Those that want a working tree come first, as just four are attached at a time.
    added.sort(([, a], [, b]) => Number(b.wantsWorkingTree) - Number(a.wantsWorkingTree))
    void mapSettledWithConcurrency(added, concurrentAttaches, ([key, checkout]) => attach(key, checkout))
  }

  async function attach(key: string, checkout: WatchedCheckout) {
    if ((await checkout.attach()) === 'unfollowable' && !loggedUnfollowable.has(key)) {
      loggedUnfollowable.add(key)
      const { path, gitDir } = checkout
      logger.info("checkout's git directory cannot be followed; not watching it", { path, gitDir: gitDir?.uri })
    }
    // It may have been closed while it attached, or the watch may have been declined; the
    // remembered state then waits for a later attach.
    if (!checkout.isAttached) return
    loggedUnfollowable.delete(key)
    await remembered.announceMissed(key, checkout)
  }

  function onMergeTargetsChanged({ repoPath, refs }: MergeTargetsChange) {
    const { cache } = lib.provider
    const open = [...checkouts.values()].filter(
      ({ closed, path }) => !closed && cache.getCommonPath(normalizePath(path)) === cache.getCommonPath(repoPath),
    )
    const affected = open.filter((checkout) => checkout.isAffectedBy(refs))
    for (const checkout of affected) if (checkout.isAttached && checkout.gitDir?.commonUri) void checkout.refreshRefs()
    // With open checkouts of this repository, the affected ones are named, and if none is affected
    // nothing is emitted. With no open checkout, the changed repository itself is named.
    const repoPaths = open.length > 0 ? affected.flatMap(({ paths }) => paths) : [repoPath]
    if (repoPaths.length > 0)
      events.emit('git-changed', { repoPath: repoPaths[0]!, repoPaths, scopes: ['merge-target'], origin: 'watcher' })
  }

  function declareInterest({ leaseId, worktreePaths, listedPaths = [] }: DeclaredInterest): void {
    const before = leases.get(leaseId)
    // The new holds are taken before the old lease ends, so a path in both never drops to zero
    // holds and starts to linger.
    const releases = [
      ...worktreePaths.map((path) => holds.busy.hold(path)),
      ...listedPaths.map((path) => holds.listed.hold(path)),
    ]
    before?.end()
    if (releases.length === 0) return
    const expiry = setTimeout(end, presenceLeaseMs).unref()
    function end() {
      clearTimeout(expiry)
      releases.forEach((release) => release())
      leases.delete(leaseId)
    }
    // Stored after the old lease has ended, because `end` deletes the entry under the same id.
    leases.set(leaseId, { paths: worktreePaths, end })
    // A renewal that names the same paths is no new access; a path counts when the previous
    // declaration lacked it.
    for (const path of worktreePaths) if (!before?.paths.includes(path)) onAccessed(path)
    attendance.presenceMayHaveChanged()
  }

  stops.defer(attendance.addPresenceSource(() => leases.size > 0))
  stops.defer(attendance.onAttendanceChange(schedule))
  stops.defer(lib.onDidChangeMergeTargets(onMergeTargetsChanged))
  stops.defer(
    listen(events, {
      'catalog-changed': schedule,
      'worktrees-changed': schedule,
      'worktree-gone': schedule,
      'tasks-changed': schedule,
      'task-rows-changed': schedule,
      'task-resources-changed': schedule,
    }),
  )

  return {
    declareInterest,
    /** For whoever is busy in a checkout. Answers the release. */
    hold: (root: string) => holds.busy.hold(root),
    inUseRepos: () => inUseRepos,
    /** Whether a change of the checkout's working files is announced by itself. */
    watchesWorkingTree(path: string): boolean {
      const checkout = checkouts.get(checkoutKey(path))
      return checkout !== undefined && checkout.isAttached && checkout.wantsWorkingTree
    },
    watchUsage() {
      const attached = [...checkouts.values()].filter((checkout) => checkout.isAttached)
      return { checkouts: attached.length, workingTrees: attached.filter((each) => each.wantsWorkingTree).length }
    },
    dispose(): void {
      // Disposed first, since from then on `schedule` starts no timer, whatever the steps below
      // set off.
      stops.dispose()
      clearTimeout(timer)
      for (const set of Object.values(holds)) set.dispose()
      for (const { end } of leases.values()) end()
      for (const checkout of checkouts.values()) checkout.close()
    },
  }
}
