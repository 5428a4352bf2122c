import type {
  UsageError,
  UsageReading,
  UsageResult,
  UsageScope,
  UsageSnapshot,
  UsageWindow,
} from '#common/agents/usage.ts'
import type { AgentAdapter, Environment, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TokenExpiredRecovery } from './token-expired-recovery.ts'

/**
 * A slot is one account as pages see it; an entry is one reading of usage. Accounts that are signed in as the same
 * person are slots of one entry, so that they cost one request together.
 */
export interface UsageSlot {
  readonly scope: UsageScope
  readonly key: string
  entry: UsageEntry
  readonly subscribers: Set<string>
  credentialError: UsageError | null
  /** A number that rises when the slot's login may have changed. Whatever was begun under an older one is dropped. */
  credentialGeneration: number
  lastOnDemandAt: number | null
  loginExpiresAt: number | null
  /** The `changeKeyOf` of the result that was last published. */
  lastEmitted: string
  /** Whose usage it is, for agents with `observeUsageOwnership`. */
  ownership: string | null
  latestOwnershipRead?: OwnershipRead
}

export interface OwnershipRead {
  generation: number
  answer: Promise<string | null>
  superseded: PromiseWithResolvers<undefined>
  isApplied: boolean
}

export interface UsageEntry {
  readonly key: string
  readonly adapterId: string
  readonly members: Set<UsageSlot>
  snapshot: UsageSnapshot | null
  error: UsageError | null
  /** Timers for the poll, the retry after a rate limit, and the fetch after a window's reset. */
  readonly timers: { poll?: NodeJS.Timeout; rateLimitRetry?: NodeJS.Timeout; resetFetch?: NodeJS.Timeout }
  inflightFetch?: Promise<void>
  /** A request that came during a fetch, and is made again after it: that fetch may have been too early for it. */
  pendingReplay?: RefreshRequest
  lastFetchStartedAt?: number
  lastDirectSnapshotAt?: number
  nextAllowedFetchAt?: number
  rateLimitStreak: number
  readFailureStreak: number
  readonly tokenExpiredRecovery: TokenExpiredRecovery
  tokenExpiredSlot?: UsageSlot
  lateRenewalCheck?: Promise<void>
  lateRenewalCheckedAt?: number
  /** The reset times of the windows that sessions reported as used up, by the kind of window. */
  observedSpent: Map<string, number | null>
  readonly observedWindowAt: Map<string, number>
  /** A session met a limit, and no reading has landed since. */
  pendingLimitSignal: boolean
  /** The account is known to be at a limit, so its usage is read also when nobody subscribes. */
  limitSignal: boolean
  /** The read failures that were reported, by source and code, so that each is reported once. */
  readonly reportedReadFailures: Set<string>
  /** Redemptions of reset credits under way; each promise resolves when its redemption is over. */
  readonly activeUsageResets: Set<PromiseWithResolvers<void>>
}

export interface RefreshRequest {
  /** Why the usage is read; absent for the regular poll. */
  trigger?: 'on-demand' | 'auth-refresh' | 'limit-signal' | 'window-reset' | 'token-expired-retry' | 'redemption'
  /** The slot whose login is used; without it, one of the entry's slots whose login works. */
  slot?: UsageSlot
}

export interface UsageResetCapture {
  confirm(): void
  finish(result: UsageResult | null): void
}

export interface UsageServiceOptions {
  getAdapterMap: GetAdapterMap
  events: BackendEventEmitter
  logger: ScopedLogger
  resolveEnv(scope: UsageScope): Environment
  listAccountIds(adapterId: string): string[]
  isUsageEnabled(): boolean
  captureQuotaReset(scope: UsageScope): UsageResetCapture
  /** Called before a slot moves to another entry. */
  onScopeEntryChanged(scope: UsageScope): void
  onWindowsObserved(scope: UsageScope, windows: readonly UsageWindow[], at: number, source: 'session' | 'fetch'): void
  onReadFailure(failure: UsageScope & { source: 'session' | 'fetch'; code: UsageError['code'] }): void
  /** Starts the agent to ask it for the usage. Null: the account has no plan. Undefined: the answer makes no sense. */
  probePlanUsage(scope: UsageScope): Promise<UsageReading | null | undefined>
  /** Asks a live session for the usage, but only one that was started after `credentialChangedAt`. */
  readSessionPlanUsage(
    scope: UsageScope,
    now: number,
    credentialChangedAt: number | null,
  ): Promise<{ reading: UsageReading | null; unreadable: boolean }>
}

export const usageTimes = {
  pollIntervalMs: 600_000,
  /** How long a snapshot counts as fresh. */
  ttlMs: 600_000,
  minFetchIntervalMs: 600_000,
  /** While sessions report usage at least this often, polls are left out… */
  observedPollStretchMs: 1_800_000,
  /** …but not for longer than this. */
  directRefreshIntervalMs: 14_400_000,
  manualRefreshGapMs: 60_000,
}

/** What the files of the usage service share. */
export interface UsageState extends UsageServiceOptions {
  readonly slots: Map<string, UsageSlot>
  readonly entries: Map<string, UsageEntry>
  /** The time of the last sign-in by slot key, also for slots that don't exist yet. */
  readonly credentialChangedAt: Map<string, number>
  readonly epoch: string
  revision: number
  isDisposed: boolean
  /** Calls `refreshEntry`, for the timers that it sets itself. Never fails. */
  refresh(entry: UsageEntry, request?: RefreshRequest): Promise<void>
}

export const adapterOf = ({ getAdapterMap }: UsageState, { adapterId }: { adapterId: string }): Partial<AgentAdapter> =>
  getAdapterMap().get(adapterId) ?? {}

export const hasSubscribers = ({ members }: UsageEntry) =>
  members.values().some(({ subscribers }) => subscribers.size > 0)

export const isRegistered = (state: UsageState, slot: UsageSlot) =>
  !state.isDisposed && state.slots.get(slot.key) === slot

export const isCredentialFailure = (error: UsageError | null) =>
  ['unauthenticated', 'token-expired', 'scope-limited', 'credential-unreadable', 'env-token-rejected'].includes(
    error?.code ?? '',
  )

export function hasPlanUsage(state: UsageState, scope: UsageScope): boolean {
  const adapter = adapterOf(state, scope)
  if (!adapter.fetchUsage) return false
  try {
    return adapter.hasPlanUsage?.(state.resolveEnv(scope), scope) ?? true
  } catch (err) {
    state.logger.debug('usage plan check failed', { adapterId: scope.adapterId, err })
    return true
  }
}
