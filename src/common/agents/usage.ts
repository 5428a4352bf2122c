/** How much of an agent account's plan is used up. */
export interface UsageSnapshot {
  adapterId: string
  /** Milliseconds; 0 when the snapshot is not one reading. */
  fetchedAt: number
  windows: UsageWindow[]
  /** Credits that set a used-up window back to zero. */
  resetCredits?: { availableCount: number; credits: ResetCredit[] }
  extraUsage?: { usedCredits: number | null; monthlyLimit: number | null }
  planBalance?: UsageBalance
  usedCredits?: number
  quotaExhausted?: { resetAt: number | null }
}

export interface ResetCredit {
  id: string
  expiresAt?: number | null
  /** The windows that it sets back. */
  refills?: string[]
  count?: number
  /** The credit may only be used at a limit. */
  needsLimit?: boolean
  atLimit?: boolean
  redeemableNow?: boolean
}

/** The usage that a live session answers, and what it left unsaid: only that is kept of an earlier snapshot. */
export interface UsageReading {
  snapshot: UsageSnapshot
  modelWindowsKnown: boolean
  extraUsageKnown?: false
  /** Null: unknown. */
  resetCreditCount?: number | null
}

/** Whose usage is meant: an agent's account, or with null the program's own login. */
export interface UsageScope {
  adapterId: string
  accountId: string | null
}

export type UsageErrorCode =
  | 'unauthenticated'
  | 'token-expired'
  | 'rate-limited'
  | 'endpoint-refused'
  | 'scope-limited'
  | 'network'
  | 'parse'
  | 'unsupported'
  | 'credential-unreadable'
  | 'env-token-rejected'
  | 'host-unsupported'
  | 'unknown'

export interface UsageError {
  code: UsageErrorCode
  /** Shown for `unknown` only. */
  message: string
  adapterId: string
  /** When the failure was seen. */
  fetchedAt: number
  retryAfterMs?: number
  /** Where the credential was looked for, with the code `credential-unreadable`. */
  credentialSource?: string
}

/** What every read of usage answers and every `agent-usage-updated` carries. */
export interface UsageResult {
  adapterId: string
  snapshot: UsageSnapshot | null
  error: UsageError | null
  /** Unreadable readings in a row. */
  readFailureStreak?: number
  loginExpiresAt?: number | null
  usageOwner?: string | null
  /** Only results with the same `epoch` can be compared: the one with the higher `revision` is the newer. */
  epoch?: string
  revision?: number
}

export interface UsageResetOutcome {
  code: 'reset' | 'nothing_to_reset' | 'already_redeemed' | 'no_credit'
  windowsReset: number
}

export interface UsageBalance {
  planName: string | null
  remaining: number
  includedPerCycle: number | null
  grantedTotal?: number | null
  unit: string
}

/** What may be used within a span of time. */
export interface UsageWindow {
  kind: PlanWindowKind | (string & {})
  /** The model that it counts for; without it, the window counts for the whole account. */
  label?: string
  /** 100 or more: nothing is left. */
  usedPct: number
  /** Milliseconds. */
  resetAt: number | null
  durationMs?: number | null
  /** When the window was read, in a snapshot made of several readings. */
  readAt?: number
}

/** A usage window as agents report it while a session runs. */
export interface RateLimitReading {
  window: string
  usedPercentage: number
  /** Seconds. */
  resetsAt: number | null
}

export const planWindowKinds = ['5h', '7d'] as const
export type PlanWindowKind = (typeof planWindowKinds)[number]

const hourMs = 3_600_000
export const planWindowMs: Record<PlanWindowKind, number> = { '5h': 5 * hourMs, '7d': 7 * 24 * hourMs }

const reportedWindows: [window: string, kind: PlanWindowKind][] = [
  ['five_hour', '5h'],
  ['seven_day', '7d'],
]

/** The windows of the whole account, as against those of single models. */
export function isPlanWindow(window: UsageWindow): window is UsageWindow & { kind: PlanWindowKind } {
  return window.label === undefined && (planWindowKinds as readonly string[]).includes(window.kind)
}

/** Agents overshoot at both ends. Rounding is left to whoever shows it: 99.6 is not used up. */
export function normalizeUsedPercentage(value: number): number {
  return Math.min(100, Math.max(0, value))
}

/** Undefined when no window is known. With `now`, a window that has been reset since is left out. */
export function usageSnapshotFromWindows(
  adapterId: string,
  windows: readonly RateLimitReading[] | null | undefined,
  fetchedAt = 0,
  now?: number,
): UsageSnapshot | undefined {
  const known = reportedWindows.flatMap(([name, kind]): UsageWindow[] => {
    const reading = windows?.find(({ window }) => window === name)
    if (!reading || !Number.isFinite(reading.usedPercentage)) return []
    const usedPct = normalizeUsedPercentage(reading.usedPercentage)
    if (!Number.isFinite(reading.resetsAt)) return [{ kind, usedPct, resetAt: null }]
    const resetAt = reading.resetsAt! * 1000
    return now !== undefined && resetAt <= now ? [] : [{ kind, usedPct, resetAt, durationMs: planWindowMs[kind] }]
  })
  return known.length > 0 ? { adapterId, fetchedAt, windows: known } : undefined
}

export interface MergedUsage {
  snapshot: UsageSnapshot
  source: 'fetched' | 'session' | 'merged'
}

/**
 * Makes one snapshot of what the account service fetched and what a running session reported. The newer reading wins
 * for each plan window; everything else only the service knows.
 */
export function mergeUsageSnapshots(fetched: UsageSnapshot | null, session: UsageSnapshot | null): MergedUsage | null {
  if (!session) return fetched && { snapshot: fetched, source: 'fetched' }
  if (!fetched) return { snapshot: session, source: 'session' }

  const sessionIsNewer = session.fetchedAt > 0 && session.fetchedAt >= fetched.fetchedAt
  const fetchedPlan = fetched.windows.filter(isPlanWindow)
  const candidates = sessionIsNewer
    ? session.windows
    : session.windows.filter(({ kind }) => !fetchedPlan.some((window) => window.kind === kind))
  if (candidates.length === 0) return { snapshot: fetched, source: 'fetched' }

  // What was merged before holds windows that are older than itself.
  const readWithFetched = (window: UsageWindow) => ({ readAt: fetched.fetchedAt, ...window })
  const planWindows = planWindowKinds.flatMap((kind) => {
    const reported = candidates.find((window) => window.kind === kind)
    if (!reported) return fetchedPlan.filter((window) => window.kind === kind).map(readWithFetched)
    return [session.fetchedAt > 0 ? { ...reported, readAt: session.fetchedAt } : reported]
  })
  const modelWindows = fetched.windows.filter((window) => !isPlanWindow(window)).map(readWithFetched)
  return {
    snapshot: {
      ...fetched,
      fetchedAt: sessionIsNewer ? session.fetchedAt : 0,
      windows: [...planWindows, ...modelWindows],
    },
    source: 'merged',
  }
}
