/*
 * Builds the usage service: one shared state object and the operations that callers use on it.
 * Most reads first pass through `settledSlot`, which finds out whose login a scope holds and waits
 * for redemptions, and then go to `state.refresh`, which applies the limits on fetching. Reports
 * from sessions take another way: they are merged into the snapshot directly and cause a fetch
 * only when a window is newly used up. Because a wait can move a slot to another entry, code reads
 * `slot.entry` or the slot itself again after it.
 */
import { randomUUID } from 'node:crypto'
import {
  isPlanWindow,
  mergeUsageSnapshots,
  type RateLimitReading,
  type UsageResetOutcome,
  type UsageResult,
  type UsageScope,
} from '#common/agents/usage.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { UsageObservationTracker } from './observation-tracker.ts'
import { exhaustedWindows, isSnapshotCurrent, isWindowCurrent } from './snapshot-rules.ts'
import { followLogins, retireUsageForIdentityChange } from './usage-identity.ts'
import { isFetchHeldBack, refreshEntry, waitForFetches } from './usage-refresh.ts'
import { buildResult, publishEntry } from './usage-results.ts'
import { forgetOwnership, readOwnership, resolveSlot, slotKeyOf, slotOf } from './usage-slots.ts'
import {
  adapterOf,
  hasPlanUsage,
  hasSubscribers,
  isRegistered,
  usageTimes,
  type UsageServiceOptions,
  type UsageSlot,
  type UsageState,
} from './usage-state.ts'
import { recheckLateRenewal, schedulePoll, scheduleResetFetch, startPoll, stopTimers } from './usage-timers.ts'

/** How much of each account's plan is used; changes are announced with `agent-usage-updated`. Reads never fail. */
export interface UsageService {
  hasPlanUsage(scope: UsageScope): boolean
  /** The last usage that is known. Fetches only for an account that somebody subscribes to. */
  getUsageSnapshot(scope: UsageScope): Promise<UsageResult>
  /** The usage, as fresh as it can be had soon. `checksOn`: the user lets usage be collected. */
  readUsageForComparison(scope: UsageScope): Promise<{ usage: UsageResult | null; checksOn: boolean }>
  subscribeUsage(scope: UsageScope, callerId: string): Promise<void>
  unsubscribeUsage(scope: UsageScope, callerId: string): void
  unsubscribeCallers(isGone: (callerId: string) => boolean): void
  /**
   * Null if the scope has no usage to read or its slot is gone by the end.
   */
  refreshUsageNow(scope: UsageScope): Promise<UsageResult | null>
  /**
   * Unlike the reads, this rejects when the adapter can't redeem or the redemption fails.
   */
  redeemUsageReset(scope: UsageScope, creditId: string, requestId: string): Promise<UsageResetOutcome>
  /** Reads the usage because a session met a limit. `strong`: the agent said that the limit is the plan's. */
  refreshForLimit(scope: UsageScope, strong?: boolean): Promise<void>
  ingestObservedRateLimits(scope: UsageScope, limits: readonly RateLimitReading[], at: number, producer: string): void
  retireUsageForIdentityChange(scope: UsageScope, ownership: string | null): void
  dispose(): void
}

/**
 * Session reports older than 30 minutes are ignored.
 */
export const maxReportAgeMs = 1_800_000
const comparisonTimeoutMs = 8000

const emptyResult = ({ adapterId }: UsageScope): UsageResult => ({ adapterId, snapshot: null, error: null })

export function createUsageService(options: UsageServiceOptions): UsageService {
  const state: UsageState = {
    ...options,
    slots: new Map(),
    entries: new Map(),
    credentialChangedAt: new Map(),
    epoch: randomUUID(),
    revision: 0,
    isDisposed: false,
    // Lets the timers and slots start a fetch through the state, without importing the refresh
    // code.
    refresh: (entry, request) => refreshEntry(state, entry, request),
  }
  const observations = new UsageObservationTracker()
  const stopFollowing = followLogins(state)
  // Asks only whether the adapter can fetch; `isCollected` also needs the user's consent, without
  // which the last snapshot can still be read.
  const hasUsage = (scope: UsageScope) => !state.isDisposed && adapterOf(state, scope).fetchUsage !== undefined
  const isCollected = (scope: UsageScope) => hasUsage(scope) && state.isUsageEnabled()

  /**
   * The slot, after it was attached to the entry of whoever it is signed in as now. Undefined once the service is
   * disposed.
   */
  async function settledSlot(scope: UsageScope): Promise<UsageSlot | undefined> {
    while (!state.isDisposed) {
      const slot = slotOf(state, scope)
      // False means that the login changed during the read or the slot was replaced, so the slot
      // is looked up anew. After disposal the loop ends.
      if (!(await readOwnership(state, slot)) || !isRegistered(state, slot)) continue
      resolveSlot(state, slot)
      const redemptions = [...slot.entry.activeUsageResets]
      if (redemptions.length === 0) return slot
      // Goes round again afterwards, since the login may have changed during the wait.
      await Promise.all(redemptions.map(({ promise }) => promise))
    }
    return undefined
  }

  async function readSnapshot(scope: UsageScope, forComparison: boolean): Promise<UsageResult | null> {
    const slot = hasUsage(scope) ? await settledSlot(scope) : undefined
    if (!slot) return null
    const { entry } = slot
    const now = Date.now()
    const isFresh = entry.snapshot !== null && now - entry.snapshot.fetchedAt < usageTimes.ttlMs
    // A comparison joins a running fetch or starts one that isn't held back. Other reads fetch
    // only for a subscribed account whose snapshot is ten minutes old or more, so one of nine
    // minutes is returned as it is.
    const isDue = forComparison
      ? entry.inflightFetch || !isFetchHeldBack(entry, now)
      : !isFresh && hasSubscribers(entry)
    void recheckLateRenewal(state, entry)
    if (!isDue) return buildResult(state, slot)
    await state.refresh(entry, { slot })
    // The fetch may have moved the slot, so the result is built from a newly settled one.
    const after = await settledSlot(scope)
    return after ? buildResult(state, after) : null
  }

  async function refreshForLimit(scope: UsageScope, strong = false): Promise<void> {
    if (!isCollected(scope) || !hasPlanUsage(state, scope)) return
    const slot = slotOf(state, scope)
    // Uses the ownership that is already known instead of waiting for a new read; `fetchFor`
    // checks it again.
    resolveSlot(state, slot)
    const { entry } = slot
    // A weak signal never takes back a strong one.
    entry.limitSignal ||= strong
    entry.pendingLimitSignal = true
    await state.refresh(entry, { trigger: 'limit-signal', slot })
    // During another fetch the request is only queued, and `refresh` returns that earlier fetch.
    // This waits for the replay too.
    await waitForFetches(entry)
  }

  function unsubscribe(slot: UsageSlot, isGone: (callerId: string) => boolean): void {
    for (const callerId of slot.subscribers) if (isGone(callerId)) slot.subscribers.delete(callerId)
    // Counted over the entry, since another account of the same person may still have subscribers.
    if (!hasSubscribers(slot.entry)) schedulePoll(state, slot.entry)
  }

  return {
    hasPlanUsage: (scope) => hasPlanUsage(state, scope),
    refreshForLimit,
    retireUsageForIdentityChange: (scope, ownership) => retireUsageForIdentityChange(state, scope, ownership),
    getUsageSnapshot: async (scope) => (await readSnapshot(scope, false)) ?? emptyResult(scope),

    async readUsageForComparison(scope) {
      const checksOn = state.isUsageEnabled()
      if (!hasPlanUsage(state, scope)) return { usage: null, checksOn }
      // Nobody has looked whose the snapshot is.
      if (!checksOn && adapterOf(state, scope).observeUsageOwnership) return { usage: emptyResult(scope), checksOn }
      // When time runs out the caller gets an empty result, while the read itself may still finish
      // and fill the entry.
      const usage = await waitWithTimeout(readSnapshot(scope, true), comparisonTimeoutMs)
      return { usage: usage ?? emptyResult(scope), checksOn }
    },

    async subscribeUsage(scope, callerId) {
      if (!isCollected(scope)) return
      const slot = slotOf(state, scope)
      // Taken before the caller is added, and for the whole entry: if a sibling slot has
      // subscribers, the poll already runs.
      const isFirst = !hasSubscribers(slot.entry)
      slot.subscribers.add(callerId)
      if (!isFirst) return
      startPoll(state, slot.entry)
      // `slot.entry` is read after the wait, because settling may have moved the slot.
      if (await settledSlot(scope)) await state.refresh(slot.entry, { slot })
    },
    unsubscribeUsage(scope, callerId) {
      // Looks the slot up without `slotOf`, so that unsubscribing doesn't create one.
      const slot = state.slots.get(slotKeyOf(scope))
      if (slot) unsubscribe(slot, (subscriber) => subscriber === callerId)
    },
    unsubscribeCallers(isGone) {
      for (const slot of state.slots.values()) unsubscribe(slot, isGone)
    },

    async refreshUsageNow(scope) {
      if (state.isDisposed) return { ...emptyResult(scope), loginExpiresAt: null }
      const slot = hasUsage(scope) ? await settledSlot(scope) : undefined
      // Within 60 s of the slot's last request nothing is fetched, and the result below shows what
      // is stored.
      if (slot) await state.refresh(slot.entry, { trigger: 'on-demand', slot })
      return slot && isRegistered(state, slot) ? buildResult(state, slot) : null
    },

    async redeemUsageReset(scope, creditId, requestId) {
      const { redeemUsageReset: redeem } = adapterOf(state, scope)
      const slot = redeem && hasUsage(scope) ? await settledSlot(scope) : undefined
      if (!redeem || !slot) throw invalidRequest(`Adapter ${scope.adapterId} cannot redeem usage resets`)
      const { entry } = slot
      const redemption = Promise.withResolvers<void>()
      // From now on `settledSlot` holds its callers back until this redemption is over, so that
      // they don't get the usage from before it.
      entry.activeUsageResets.add(redemption)
      // The reset is the person's, whichever of their accounts holds prompts back.
      const captures = [...entry.members].map((member) => [member, state.captureQuotaReset(member.scope)] as const)
      let isRead = false
      try {
        const outcome = await redeem(state.resolveEnv(scope), creditId, requestId)
        if (outcome.code !== 'no_credit') for (const [, capture] of captures) capture.confirm()
        // A fetch under way may have read the usage from before the reset, and `refresh` would
        // return that fetch instead of a new one.
        await waitForFetches(entry)
        // Read after the wait, so that the earlier fetch doesn't pass for the reading after the
        // redemption.
        const before = entry.snapshot
        entry.observedSpent.clear()
        await state.refresh(entry, { trigger: 'redemption', slot })
        isRead = entry.snapshot !== before
        return outcome
      } catch (err) {
        throw new CodedError('usage_reset_failed', errorMessage(err), { cause: err })
      } finally {
        // Runs after success and failure alike; without a new snapshot the captures get null.
        for (const [member, capture] of captures) capture.finish(isRead ? buildResult(state, member) : null)
        entry.activeUsageResets.delete(redemption)
        // Also resolved after a failure, or callers in `settledSlot` would wait forever.
        redemption.resolve()
      }
    },

    ingestObservedRateLimits(scope, limits, at, producer) {
      const now = Date.now()
      if (!hasUsage(scope) || now - at > maxReportAgeMs || !hasPlanUsage(state, scope)) return
      const report = observations.accept(scope.adapterId, producer, at, limits)
      // Windows whose reset has passed are left out; if none remains, the report has no effect on
      // the entry.
      const windows = report?.windows.filter((window) => isWindowCurrent(window, now)) ?? []
      if (!report || windows.length === 0) return
      state.onWindowsObserved(scope, windows, at, 'session')
      const { entry } = slotOf(state, scope)
      const { snapshot: previous, observedSpent } = entry
      const observation = { ...report, windows }
      const spent = exhaustedWindows(observation, now)
      // Set even if the report turns out older than the snapshot and is dropped on the next line.
      entry.limitSignal ||= spent.length > 0
      if (previous && previous.fetchedAt >= at) return

      entry.snapshot = mergeUsageSnapshots(isSnapshotCurrent(previous, now) ? previous : null, observation)!.snapshot
      // These times let `isFetchHeldBack` leave out polls while sessions keep reporting.
      for (const { kind } of windows.filter(isPlanWindow)) entry.observedWindowAt.set(kind, at)
      scheduleResetFetch(state, entry)
      // Works on the old map and the old snapshot, held in constants above. That is why
      // `observedSpent` is replaced by a new map below and not changed in place.
      const wasSpent = (kind: string) =>
        (observedSpent.has(kind) && isWindowCurrent({ resetAt: observedSpent.get(kind)! }, now)) ||
        exhaustedWindows(previous, now).some((window) => window.kind === kind)
      entry.observedSpent = new Map(spent.map(({ kind, resetAt }) => [kind, resetAt]))
      publishEntry(state, entry)
      // The first report of a used-up window causes a fetch; repeats of it before the reset don't.
      if (spent.some(({ kind }) => !wasSpent(kind))) void refreshForLimit(scope, true)
    },

    dispose() {
      // Comes first, so that code resumed by the steps below finds the service disposed and stops.
      state.isDisposed = true
      stopFollowing()
      for (const entry of state.entries.values()) {
        stopTimers(entry)
        for (const redemption of entry.activeUsageResets) redemption.resolve()
      }
      state.slots.forEach(forgetOwnership)
      state.entries.clear()
      state.slots.clear()
      observations.clear()
    },
  }
}
