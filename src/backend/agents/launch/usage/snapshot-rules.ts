import {
  isPlanWindow,
  planWindowKinds,
  planWindowMs,
  type UsageReading,
  type UsageSnapshot,
  type UsageWindow,
} from '#common/agents/usage.ts'

/** Whether a window still counts: one that has been reset since says nothing any more. */
export const isWindowCurrent = ({ resetAt }: Pick<UsageWindow, 'resetAt'>, now: number) =>
  resetAt === null || resetAt > now

/**
 * The windows that are used up. One with a label counts for a single model, and is left out: the account can go on with
 * another.
 */
export const exhaustedWindows = (snapshot: UsageSnapshot | null, now: number) =>
  snapshot?.windows.filter((one) => one.label === undefined && one.usedPct >= 100 && isWindowCurrent(one, now)) ?? []

/** Whether a snapshot may still describe the account: the shortest window cannot have begun anew since. */
export const isSnapshotCurrent = (snapshot: UsageSnapshot | null, now: number): snapshot is UsageSnapshot =>
  snapshot !== null && now - snapshot.fetchedAt < planWindowMs['5h']

/** Whether all windows of the plan were read after `at`, and none was carried over from an earlier report. */
export const isReadSince = ({ fetchedAt, windows }: UsageSnapshot, at: number) =>
  fetchedAt >= at && windows.filter(isPlanWindow).every(({ readAt = fetchedAt }) => readAt >= at)

/** Whether anything of a snapshot may still hold. */
const isSnapshotUsable = (snapshot: UsageSnapshot | null, now: number): snapshot is UsageSnapshot =>
  snapshot !== null && now - snapshot.fetchedAt < planWindowMs['7d']

/**
 * When a used-up account can work again, by the resets of its limits: null when nobody knows, undefined when it isn't
 * used up.
 */
export function releaseTimeOf(resets: readonly (number | null)[]): number | null | undefined {
  if (resets.length === 0) return undefined
  return resets.includes(null) ? null : Math.max(...(resets as number[]))
}

/**
 * When the account of a snapshot can work again. With `countsExtraUsage`, an account that pays for more than its plan
 * is not used up.
 */
export function releaseTimeIn(snapshot: UsageSnapshot | null, now: number, countsExtraUsage: boolean) {
  const { extraUsage: extra, quotaExhausted: quota } = snapshot ?? {}
  if (countsExtraUsage && extra && (extra.usedCredits ?? 0) < (extra.monthlyLimit ?? Infinity)) return undefined
  const limits = [...exhaustedWindows(snapshot, now), ...(quota && isWindowCurrent(quota, now) ? [quota] : [])]
  return releaseTimeOf(limits.map(({ resetAt }) => resetAt))
}

export interface ReadingToMerge {
  reading: UsageReading
  previous: UsageSnapshot | null
  /** When a session last reported each kind of window. */
  observedWindowAt: ReadonlyMap<string, number>
  observedFreshForMs: number
  nowMs: number
}

/**
 * Joins a new reading with the previous snapshot. From that come the parts that the reading leaves out, and those that
 * sessions have just reported.
 */
export function mergeUsageReading(merge: ReadingToMerge): UsageSnapshot {
  const { reading, previous, observedWindowAt, observedFreshForMs, nowMs } = merge
  if (!isSnapshotUsable(previous, nowMs)) return reading.snapshot
  const { resetCredits: readCredits, ...read } = reading.snapshot
  const carried = previous.windows
    .filter((window) => isWindowCurrent(window, nowMs))
    .map((window) => ({ readAt: previous.fetchedAt, ...window }))

  const planWindows = planWindowKinds.flatMap((kind) => {
    const isOfKind = (window: UsageWindow) => isPlanWindow(window) && window.kind === kind
    const isObserved = nowMs - (observedWindowAt.get(kind) ?? -Infinity) < observedFreshForMs
    return isObserved && carried.some(isOfKind) ? carried.filter(isOfKind) : read.windows.filter(isOfKind)
  })
  const modelWindows = (reading.modelWindowsKnown ? read.windows : carried).filter((window) => !isPlanWindow(window))

  const credits = previous.resetCredits?.credits.filter(({ expiresAt }) => (expiresAt ?? Infinity) > nowMs) ?? []
  const availableCount = credits.reduce((sum, { count = 1 }) => sum + count, 0)
  const keptCredits = credits.length > 0 ? { availableCount, credits } : readCredits
  const resetCredits =
    reading.resetCreditCount === 0 ? undefined : readCredits?.credits.length ? readCredits : keptCredits

  const { extraUsage, planBalance, usedCredits, quotaExhausted } = previous
  return {
    ...(planBalance && { planBalance }),
    ...(usedCredits !== undefined && { usedCredits }),
    // Without a reset time nothing would ever end it.
    ...(quotaExhausted && (quotaExhausted.resetAt ?? 0) > nowMs && { quotaExhausted }),
    ...read,
    ...(reading.extraUsageKnown === false && extraUsage && { extraUsage }),
    windows: [...planWindows, ...modelWindows],
    ...(resetCredits && { resetCredits }),
  }
}
