/*
 * Decides whether the usage of an entry may be fetched now, fetches it and stores the outcome in
 * the entry. `refreshEntry` is the gate: it picks the slot whose login is used and keeps the
 * running promise in `inflightFetch`, which later callers share. `fetchFor` gets an answer through
 * `read`, checks again whose login the slot holds, and only then lets `takeReading` or
 * `takeFailure` change the entry before it publishes. These two set or clear the back-off that
 * `mayFetch` looks at next time. A request that must not be lost during a fetch waits in
 * `pendingReplay`.
 */
import type { UsageError, UsageReading, UsageScope } from '#common/agents/usage.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { FetchedUsage } from '#backend/agents/adapters/members/usage.ts'
import { isSnapshotCurrent, mergeUsageReading } from './snapshot-rules.ts'
import { publishEntry } from './usage-results.ts'
import { readOwnership, resolveSlot } from './usage-slots.ts'
import {
  adapterOf,
  hasPlanUsage,
  isCredentialFailure,
  usageTimes,
  type RefreshRequest,
  type UsageEntry,
  type UsageSlot,
  type UsageState,
} from './usage-state.ts'
import { schedulePoll, scheduleRateLimitRetry, scheduleResetFetch, scheduleTokenExpiredRetry } from './usage-timers.ts'

/** How long a session's report counts as newer than what the service may answer from its cache. */
const observedFreshForMs = 120_000
/** Limits that are met within this time count as one: sessions of one account meet its limit together. */
const limitSignalGapMs = 5000
const backOffMs = { first: 60_000, longest: 3_600_000 }
/** By how much a timer may fire early. */
const timerSlackMs = 1000

/** Whether a fetch without a trigger would be left out now. */
export function isFetchHeldBack(entry: UsageEntry, now: number): boolean {
  // A time that is missing counts as infinitely long ago, so a new entry is not held back.
  const { nextAllowedFetchAt = 0, lastFetchStartedAt = -Infinity, lastDirectSnapshotAt = -Infinity } = entry
  // Without any observed window this is -Infinity, which makes `isObserved` false.
  const observedAt = Math.max(...entry.observedWindowAt.values())
  // Session reports replace polls only while the last direct reading is under four hours old: with
  // a report from 10 minutes ago and a direct reading from 5 hours ago, the poll goes ahead.
  const isObserved =
    now - observedAt < usageTimes.observedPollStretchMs &&
    now - lastDirectSnapshotAt < usageTimes.directRefreshIntervalMs
  // A poll timer set for 600 s that fires after 599.5 s still passes, as it is compared as 600.5
  // s.
  const at = now + timerSlackMs
  return (
    (isObserved && !entry.limitSignal) ||
    at < nextAllowedFetchAt ||
    at < lastFetchStartedAt + usageTimes.minFetchIntervalMs
  )
}

/**
 * A trigger skips the ten-minute interval and the rule about session reports, but not the back-off
 * in `nextAllowedFetchAt`.
 */
function mayFetch(entry: UsageEntry, { trigger, slot }: RefreshRequest, now: number): boolean {
  if (!trigger) return !isFetchHeldBack(entry, now)
  // This gap is counted per slot, while the one for limit signals below is counted from the last
  // fetch of the whole entry.
  if (trigger === 'on-demand' && now - (slot?.lastOnDemandAt ?? -Infinity) < usageTimes.manualRefreshGapMs) return false
  if (trigger === 'limit-signal' && now - (entry.lastFetchStartedAt ?? -Infinity) < limitSignalGapMs) return false
  return now >= (entry.nextAllowedFetchAt ?? 0)
}

/**
 * Reads the usage of an entry; every trigger goes through here. An entry has one fetch at a time, which all callers
 * wait for.
 */
export async function refreshEntry(state: UsageState, entry: UsageEntry, request: RefreshRequest = {}): Promise<void> {
  if (state.isDisposed || !state.isUsageEnabled()) return
  const { trigger } = request
  if (entry.inflightFetch) {
    // A poll or an on-demand request is content with the running fetch. Other triggers are made
    // again after it; there is one place for them, so the latest request replaces an earlier one.
    if (trigger && trigger !== 'on-demand') entry.pendingReplay = request
    return entry.inflightFetch
  }
  const members = [...entry.members].filter(({ scope }) => hasPlanUsage(state, scope))
  // The requested slot is used only if it is still a member with a plan. If every login has
  // failed, the first is tried all the same, since it may work again.
  const slot = members.find((one) => one === request.slot) ?? members.find((one) => !one.credentialError) ?? members[0]
  const now = Date.now()
  if (!slot || !mayFetch(entry, request, now)) return
  if (trigger === 'on-demand') slot.lastOnDemandAt = now
  // Set before the answer is known, so that failed fetches count towards the interval too.
  entry.lastFetchStartedAt = now
  schedulePoll(state, entry)
  // Nothing is awaited between the check of `inflightFetch` and this line, so two callers can't
  // both start a fetch.
  entry.inflightFetch = fetchFor(state, entry, slot, request)
    .catch((err: unknown) => state.logger.warn('usage refresh failed', { adapterId: entry.adapterId, err }))
    .then(() => {
      const replay = entry.pendingReplay
      // Must be cleared before the replay, which would otherwise find a fetch under way and only
      // queue itself again.
      entry.inflightFetch = entry.pendingReplay = undefined
      if (replay) void refreshEntry(state, entry, replay)
    })
  return entry.inflightFetch
}

export async function waitForFetches(entry: UsageEntry): Promise<void> {
  // A replay starts in the same step that ends the fetch before it, so a waiter sees the new
  // promise here and waits for that as well.
  while (entry.inflightFetch) await entry.inflightFetch
}

async function fetchFor(state: UsageState, entry: UsageEntry, slot: UsageSlot, request: RefreshRequest): Promise<void> {
  // Remembered from before the first wait, to notice afterwards that the login has changed.
  const { scope, credentialGeneration } = slot
  const answer = await read(state, entry, slot)
  // The person may have signed in as somebody else meanwhile, also outside of Orvane.
  await readOwnership(state, slot)
  if (state.isDisposed) return
  if (slot.entry === entry) resolveSlot(state, slot)
  // The slot now belongs to another entry, so the answer may be about somebody else and is
  // dropped. The new entry is read instead if the slot has subscribers, and this fetch doesn't
  // wait for it.
  if (slot.entry !== entry) return void (slot.subscribers.size > 0 && state.refresh(slot.entry, { slot }))
  if (slot.credentialGeneration !== credentialGeneration) return

  const { snapshot, error, modelWindowsKnown = true, ...known } = answer
  if (snapshot) {
    takeReading(state, entry, slot, { ...known, snapshot, modelWindowsKnown }, request)
    state.onWindowsObserved(scope, snapshot.windows, snapshot.fetchedAt, 'fetch')
  } else if (error) takeFailure(state, entry, slot, error)
  else entry.error = slot.credentialError = null
  // A refusal for too many requests says nothing about the limit that was met, so the signal stays
  // pending.
  if (error?.code !== 'rate-limited') entry.pendingLimitSignal = false
  publishEntry(state, entry)
}

/**
 * Tries a live session first, then `fetchUsage`, and starts the agent through `probePlanUsage`
 * only when the fetch asks for it. Errors thrown by the last two become an `unknown` failure.
 */
async function read(state: UsageState, entry: UsageEntry, slot: UsageSlot): Promise<FetchedUsage> {
  const { adapterId, accountId } = slot.scope
  const { fetchUsage, sessionPlanUsage } = adapterOf(state, entry)
  const reading = sessionPlanUsage && (await askSessionForPlanUsage(state, entry, slot))
  if (reading || state.isDisposed) return { snapshot: null, ...reading, error: null }
  const failure = (code: UsageError['code'], message: string) => ({
    snapshot: null,
    error: { code, message, adapterId, fetchedAt: Date.now() },
  })
  try {
    // `fetchUsage` is expected here because `refreshEntry` picks among slots with `hasPlanUsage`,
    // which is false without it.
    const { askSession, ...fetched } = await fetchUsage!(state.resolveEnv(slot.scope), {
      accountId,
      now: Date.now(),
      logger: state.logger,
    })
    if (!askSession) return fetched
    const probed = await state.probePlanUsage(slot.scope)
    // A probe that gives null adds nothing to the spread, so what was fetched stands.
    return probed === undefined ? failure('parse', 'The agent told no readable usage') : { ...fetched, ...probed }
  } catch (err) {
    return failure('unknown', errorMessage(err))
  }
}

/**
 * Null sends `read` on to `fetchUsage`, so a session that can't answer costs no error on the page.
 */
async function askSessionForPlanUsage(state: UsageState, entry: UsageEntry, { scope, key }: UsageSlot) {
  try {
    const { reading, unreadable } = await state.readSessionPlanUsage(
      scope,
      Date.now(),
      state.credentialChangedAt.get(key) ?? null,
    )
    if (reading) entry.reportedReadFailures.delete('session')
    else if (unreadable) reportReadFailure(state, entry, scope, 'session')
    return state.isDisposed ? null : reading
  } catch (err) {
    state.logger.debug('session plan usage read failed', { adapterId: scope.adapterId, err })
    return null
  }
}

/**
 * Reports the first failure of a source. A later reading from that source takes it out of the set,
 * so the next failure is reported again.
 */
function reportReadFailure(state: UsageState, entry: UsageEntry, scope: UsageScope, source: 'session' | 'fetch'): void {
  if (!entry.reportedReadFailures.has(source)) state.onReadFailure({ ...scope, source, code: 'parse' })
  entry.reportedReadFailures.add(source)
}

function takeReading(
  state: UsageState,
  entry: UsageEntry,
  slot: UsageSlot,
  reading: UsageReading,
  { trigger }: RefreshRequest,
) {
  const nowMs = Date.now()
  // After a refusal or a redemption, what sessions reported before it is the older knowledge.
  const isOutdated = trigger === 'redemption' || (trigger === 'limit-signal' && entry.observedSpent.size === 0)
  // Has to come before the merge, which is given these times to weigh session reports against the
  // reading.
  if (isOutdated) entry.observedWindowAt.clear()
  const { snapshot: previous, observedWindowAt } = entry
  entry.snapshot = mergeUsageReading({ reading, previous, observedWindowAt, observedFreshForMs, nowMs })
  entry.error = slot.credentialError = null
  entry.lastDirectSnapshotAt = nowMs
  entry.readFailureStreak = 0
  entry.limitSignal = false
  entry.reportedReadFailures.delete('fetch')
  dropBackOff(state, entry)
  scheduleResetFetch(state, entry)
}

export function dropBackOff(state: UsageState, entry: UsageEntry): void {
  entry.rateLimitStreak = 0
  // Cleared before `scheduleRateLimitRetry` is called below, so that it finds no wait left.
  entry.nextAllowedFetchAt = entry.tokenExpiredSlot = undefined
  entry.tokenExpiredRecovery.recordResult(false)
  entry.tokenExpiredRecovery.stop()
  scheduleRateLimitRetry(state, entry)
}

function takeFailure(state: UsageState, entry: UsageEntry, slot: UsageSlot, error: UsageError): void {
  const now = Date.now()
  const { tokenExpiredRecovery: recovery } = entry
  recovery.recordResult(error.code === 'token-expired')
  // A snapshot that is still current stays visible beside the error.
  if (!isSnapshotCurrent(entry.snapshot, now)) entry.snapshot = null
  if (error.code === 'rate-limited') {
    // Refusals in a row wait 60 s, 120 s, 240 s and so on, capped at 3600 s from the seventh. The
    // streak also rises when the service names its own wait.
    const doubled = Math.min(backOffMs.first * 2 ** entry.rateLimitStreak++, backOffMs.longest)
    // Up to a quarter is added at random after the cap, so the longest wait is 75 minutes. A wait
    // named by the service is taken as it is.
    entry.nextAllowedFetchAt = now + (error.retryAfterMs ?? doubled * (1 + Math.random() / 4))
    scheduleRateLimitRetry(state, entry)
  } else if (error.code === 'parse') {
    entry.readFailureStreak++
    reportReadFailure(state, entry, slot.scope, 'fetch')
  }
  // Other failures concern the whole entry; the credential failures below belong first to the slot
  // whose login was used.
  if (!isCredentialFailure(error)) return void (entry.error = error)

  slot.credentialError = error
  // Another login of the same person may still work.
  const healthy = entry.members.values().find((one) => !one.credentialError && hasPlanUsage(state, one.scope))
  // The entry gets no error yet: the replay begins when this fetch ends and uses the other login.
  // A request that already waits is kept.
  if (healthy) return void (entry.pendingReplay ??= { trigger: 'auth-refresh', slot: healthy })
  if (error.code === 'token-expired') {
    entry.tokenExpiredSlot = slot
    if (!recovery.isRunning) recovery.start()
    scheduleTokenExpiredRetry(state, entry)
    // While suppressed, `entry.error` keeps its earlier value; the slot's own error is set
    // already.
    if (recovery.shouldSuppress(entry.snapshot, now)) return
  } else if (error.code === 'unauthenticated') entry.snapshot = null
  entry.error = error
}
