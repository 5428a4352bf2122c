/*
 * Decides when an entry's usage is fetched next, with one timer each for polling, for the end of a
 * rate limit and for a window's reset. They live in `entry.timers` and are set through one helper,
 * which replaces the earlier timer. A reset fetch is planned only while a poll is running, so the
 * poll has to be set first. Expired tokens go another way: a recovery object on the entry retries,
 * and a late check looks again once no retry is pending.
 */
import { timerDelay } from '#backend/foundation/processes/sleep.ts'
import {
  adapterOf,
  hasSubscribers,
  isRegistered,
  usageTimes,
  type UsageEntry,
  type UsageSlot,
  type UsageState,
} from './usage-state.ts'

/** The pause after a window's reset: the service may take a moment to see it itself. */
const resetSettleMs = 5000
const resetHorizonMs = 8 * 24 * 3_600_000
const recentResetMs = 60_000
const lateRenewalGapMs = 60_000

function setTimer(
  entry: UsageEntry,
  name: keyof UsageEntry['timers'],
  at: number | undefined,
  fire?: () => unknown,
): void {
  // Clearing first keeps one timer per name. Without a time the field goes back to undefined,
  // which `startPoll` and `scheduleResetFetch` read as no poll running.
  clearTimeout(entry.timers[name])
  entry.timers[name] =
    at === undefined ? undefined : setTimeout(fire!, timerDelay(Math.max(0, at - Date.now()))).unref()
}

/** Sets the next poll, if somebody subscribes. It is counted from the last fetch, whatever started that. */
export function schedulePoll(state: UsageState, entry: UsageEntry): void {
  const isWanted = !state.isDisposed && hasSubscribers(entry)
  setTimer(entry, 'poll', isWanted ? Date.now() + usageTimes.pollIntervalMs : undefined, () => {
    // Set before the fetch, so that a fetch that fails doesn't end the polling.
    schedulePoll(state, entry)
    void state.refresh(entry)
  })
  // The poll timer is gone by now, so this call cancels the reset fetch as well.
  if (!isWanted) scheduleResetFetch(state, entry)
}

export function startPoll(state: UsageState, entry: UsageEntry): void {
  if (entry.timers.poll) return
  schedulePoll(state, entry)
  scheduleResetFetch(state, entry)
}

export function stopTimers(entry: UsageEntry): void {
  for (const name of ['poll', 'rateLimitRetry', 'resetFetch'] as const) setTimer(entry, name, undefined)
  entry.tokenExpiredRecovery.stop()
}

export function scheduleRateLimitRetry(state: UsageState, entry: UsageEntry): void {
  const { nextAllowedFetchAt, lastFetchStartedAt = 0 } = entry
  const at = nextAllowedFetchAt && Math.max(nextAllowedFetchAt, lastFetchStartedAt + usageTimes.minFetchIntervalMs)
  setTimer(entry, 'rateLimitRetry', at, () => (hasSubscribers(entry) || entry.limitSignal) && state.refresh(entry))
}

export function scheduleResetFetch(state: UsageState, entry: UsageEntry): void {
  // A fetch started 5 s after a reset puts the bound 2.5 s past that reset, which drops it. One
  // started 1 s after puts it 1.5 s before, so the reset is fetched for again.
  const now = Date.now()
  // A reset that a fetch has followed already would be fetched for again and again.
  const after = Math.max(now - recentResetMs, (entry.lastFetchStartedAt ?? 0) - resetSettleMs / 2)
  const resets = (entry.snapshot?.windows ?? []).flatMap(({ resetAt }) =>
    resetAt !== null && resetAt > after ? [resetAt] : [],
  )
  // Without resets the minimum is Infinity, which fails the horizon check below and so clears the
  // timer.
  const at = Math.min(...resets) + resetSettleMs
  const isPlanned = entry.timers.poll !== undefined && at - now <= resetHorizonMs
  setTimer(entry, 'resetFetch', isPlanned ? at : undefined, () => state.refresh(entry, { trigger: 'window-reset' }))
}

const isExpired = async (state: UsageState, { scope }: UsageSlot) =>
  (await adapterOf(state, scope).isCredentialExpired?.(state.resolveEnv(scope), Date.now())) ?? false

export function scheduleTokenExpiredRetry(state: UsageState, entry: UsageEntry): void {
  // Looked up at each call, since a slot may belong to another entry by then.
  const slotOf = () => [entry.tokenExpiredSlot, ...entry.members].find((slot) => slot?.entry === entry)
  entry.tokenExpiredRecovery.schedule({
    mayRecover: () => !state.isDisposed && state.isUsageEnabled() && (hasSubscribers(entry) || entry.limitSignal),
    async isStillExpired() {
      const slot = slotOf()
      return !slot || isExpired(state, slot)
    },
    onRenewed: () => void state.refresh(entry, { trigger: 'token-expired-retry', slot: slotOf() }),
  })
}

/** Looks once more whether the program has renewed its token, for an entry whose recovery has given up. */
export async function recheckLateRenewal(state: UsageState, entry: UsageEntry): Promise<void> {
  const isWanted = () =>
    !state.isDisposed && state.isUsageEnabled() && entry.tokenExpiredSlot && !entry.tokenExpiredRecovery.hasPendingRetry
  if (entry.lateRenewalCheck) return entry.lateRenewalCheck
  if (!isWanted() || !adapterOf(state, entry).isCredentialExpired) return
  if (Date.now() - (entry.lateRenewalCheckedAt ?? 0) < lateRenewalGapMs) return
  entry.lateRenewalCheckedAt = Date.now()
  const check = async () => {
    for (const slot of entry.members) {
      if (slot !== entry.tokenExpiredSlot && slot.credentialError?.code !== 'token-expired') continue
      // A check that throws counts as still expired.
      const isRenewed = !(await isExpired(state, slot).catch(() => true))
      if (!isWanted()) return
      if (!isRenewed || !isRegistered(state, slot) || slot.entry !== entry) continue
      state.logger.debug('usage credential renewed after recovery gave up', { adapterId: entry.adapterId })
      return state.refresh(entry, { trigger: 'token-expired-retry', slot })
    }
  }
  // Callers that come during the check share its promise. `finally` runs later than this
  // assignment, so the field does end up cleared.
  return (entry.lateRenewalCheck = check().finally(() => (entry.lateRenewalCheck = undefined)))
}
