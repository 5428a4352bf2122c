import type { RateLimitReading, UsageResult, UsageScope } from '#common/agents/usage.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { UsageObservationTracker } from './observation-tracker.ts'
import { createSessionReleases, type QuotaHoldPort, type ReleaseAnswer } from './session-releases.ts'
import {
  exhaustedWindows,
  isReadSince,
  isSnapshotCurrent,
  isWindowCurrent,
  releaseTimeIn,
  releaseTimeOf,
} from './snapshot-rules.ts'
import { slotKeyOf } from './usage-slots.ts'
import type { UsageResetCapture } from './usage-state.ts'

/** Holds the prompts of accounts that have used up their plan, and lets them go at the reset. */
export interface QuotaHoldScheduler {
  holdFor(scope: UsageScope): QuotaHold | null
  noteObservedRateLimits(scope: UsageScope, limits: readonly RateLimitReading[], at: number, producer: string): void
  applyUsage(scope: UsageScope, result: UsageResult | null): void
  /** Begins the redemption of a reset credit. No reading from before it may end or prolong the hold. */
  captureUsageReset(scope: UsageScope): UsageResetCapture
  /**
   * Forgets an account's readings, because it is signed in as somebody else now. Its prompts wait for the next reading.
   */
  retireUsageScope(scope: UsageScope): void
  releaseSession(sessionId: string, reason: string): Promise<ReleaseAnswer>
  restoreFromDurableQueue(): void
  dispose(): void
}

export interface QuotaHoldSchedulerOptions {
  port: QuotaHoldPort
  hasPlanUsage: (scope: UsageScope) => boolean
  /**
   * Called when a hold begins or ends. While an account is held, its usage is to be read: the limit may go before its
   * time, or have no known time.
   */
  onHeldChange: (scope: UsageScope) => void
  logger: ScopedLogger
}

/**
 * Which readings of the usage may end a hold. `current`: only one that is up to date, after a reset credit was redeemed or
 * somebody else has signed in. `none`: a redemption is under way, or sessions have met the limit again since.
 */
type EndingReading = 'any' | 'current' | 'none'

interface Hold {
  releaseAt: number | null
  fromUsage: boolean
  /** When the hold was taken up from the last run; absent for one of this run. */
  restoredAt?: number
  endedBy: EndingReading
  timer?: NodeJS.Timeout
  /** How often letting go of the prompts has failed. */
  failures: number
  readonly durableSessionIds: Set<string>
  readonly refusedSessionIds: Set<string>
}

/**
 * What is known of one login of an account. Another login gets another record, so that work for the old one is
 * recognised as stale.
 */
interface Account {
  readonly scope: UsageScope
  hold?: Hold
  /** The windows that are used up, by their kind. */
  readonly exhausted: Map<string, { at: number }>
  /** How often exhaustion was seen. */
  spends: number
  captures: number
}

const releaseRetryMs = 60_000
/**
 * The longest pause between tries to let go of prompts. Each further try waits twice as long, since an agent that can't
 * be started may need the person first.
 */
const longestRetryMs = 60 * 60_000
const imminentMs = 60_000
/** The pause after a reset: a service whose clock is a little behind would refuse a prompt at the very moment. */
const releaseGraceMs = 2000
/** How long a timer runs at most before the clock is looked at again: timers stand still while the computer sleeps. */
const longestWaitMs = 60_000

export function createQuotaHoldScheduler({
  port,
  hasPlanUsage,
  onHeldChange,
  logger,
}: QuotaHoldSchedulerOptions): QuotaHoldScheduler {
  const accounts = new Map<string, Account>()
  const tracker = new UsageObservationTracker()
  const releases = createSessionReleases(port, logger)
  let isDisposed = false

  const accountOf = (scope: UsageScope) =>
    accounts.getOrInsertComputed(slotKeyOf(scope), () => ({ scope, exhausted: new Map(), spends: 0, captures: 0 }))
  const isCurrent = (account: Account) => !isDisposed && accounts.get(slotKeyOf(account.scope)) === account
  const valueOf = ({ releaseAt, fromUsage }: Hold): QuotaHold => ({ releaseAt, ...(fromUsage && { fromUsage }) })
  const newHold = (fromUsage: boolean): Hold => ({
    releaseAt: null,
    fromUsage,
    endedBy: 'any',
    failures: 0,
    durableSessionIds: new Set(),
    refusedSessionIds: new Set(),
  })
  const observedReleaseTime = ({ exhausted }: Account) =>
    releaseTimeOf([...exhausted.values()].map(({ at }) => at).filter((at) => at > Date.now()))

  function inScope({ scope }: Account, sessionIds: Iterable<string>): string[] {
    return [...new Set(sessionIds)].filter((id) => {
      const own = port.sessionScope(id)
      return own !== null && slotKeyOf(own) === slotKeyOf(scope)
    })
  }
  const heldSessions = (account: Account) =>
    inScope(account, [
      ...(account.hold?.durableSessionIds ?? []),
      ...port.getQuotaHeldSessions().map(({ sessionId }) => sessionId),
      ...port.listWaitingChats(),
    ])

  function arm(account: Account, hold: Hold): void {
    clearTimeout(hold.timer)
    if (hold.releaseAt === null) return
    const leftMs = hold.releaseAt + releaseGraceMs - Date.now()
    const fire = () => (leftMs > longestWaitMs ? arm(account, hold) : releaseAtReset(account))
    hold.timer = setTimeout(fire, Math.min(Math.max(0, leftMs), longestWaitMs)).unref()
  }

  /** Sets the account's hold and when it ends, and tells the sessions. */
  function holdUntil(account: Account, hold: Hold, releaseAt: number | null): void {
    const isNew = account.hold !== hold
    account.hold = hold
    hold.releaseAt = releaseAt
    arm(account, hold)
    for (const id of inScope(account, port.listWaitingChats())) port.getSession(id)?.applyQuotaHold(valueOf(hold))
    if (isNew) onHeldChange(account.scope)
  }

  function releaseAtReset(account: Account): void {
    const { hold, scope } = account
    if (!hold || !isCurrent(account)) return
    const sessionIds = heldSessions(account).filter((id) => !hold.refusedSessionIds.has(id))
    clearTimeout(hold.timer)
    account.hold = undefined
    onHeldChange(scope)
    const condition = { generation: account, isCurrent: () => isCurrent(account) && !account.hold }
    const continued = port.continueResetWaits(scope).catch((err: unknown) => {
      logger.warn('quota-schedule: failed to continue after a reset', { ...scope, err })
      return 'failed' as const
    })
    void Promise.all([...sessionIds.map((id) => releases.release(id, 'reset', condition)), continued]).then(
      (answers) => {
        if (!condition.isCurrent()) return
        for (const [at, id] of sessionIds.entries()) if (answers[at] === 'refused') hold.refusedSessionIds.add(id)
        if (!answers.includes('failed')) return
        holdUntil(account, hold, Date.now() + Math.min(releaseRetryMs * 2 ** hold.failures++, longestRetryMs))
      },
    )
  }

  function applyUsage(scope: UsageScope, result: UsageResult | null): void {
    if (isDisposed) return
    const account = accountOf(scope)
    const { hold } = account
    const snapshot = result?.snapshot ?? null
    const now = Date.now()
    if (!hold) {
      const releaseAt = releaseTimeIn(snapshot, now, true)
      if (releaseAt !== undefined) holdUntil(account, newHold(true), releaseAt)
      return
    }
    if (!hasPlanUsage(scope)) return releaseAtReset(account)
    if (!snapshot || result?.error) return holdUntil(account, hold, hold.releaseAt)
    // An agent that was refused knows better than a reading whether extra usage is left.
    const releaseAt = releaseTimeIn(snapshot, now, hold.fromUsage)
    if (releaseAt !== undefined) return holdUntil(account, hold, releaseAt)
    if (hold.endedBy === 'none' || account.captures > 0) return
    if (hold.endedBy === 'current' && !isSnapshotCurrent(snapshot, now)) return
    // A restart reads transcripts again, and they tell of the usage before the limit.
    if (hold.restoredAt !== undefined && !isReadSince(snapshot, hold.restoredAt)) return
    account.exhausted.clear()
    releaseAtReset(account)
  }

  return {
    applyUsage,
    releaseSession: (sessionId, reason) => releases.release(sessionId, reason),

    holdFor(scope) {
      const hold = accounts.get(slotKeyOf(scope))?.hold
      return hold ? valueOf(hold) : null
    },

    noteObservedRateLimits(scope, limits, at, producer) {
      const report = isDisposed || !hasPlanUsage(scope) ? null : tracker.accept(scope.adapterId, producer, at, limits)
      const now = Date.now()
      const windows = report?.windows.filter((window) => isWindowCurrent(window, now)) ?? []
      if (windows.length === 0) return
      const account = accountOf(scope)
      const { hold, exhausted } = account
      for (const { kind, usedPct, resetAt } of windows) {
        if (usedPct < 100) exhausted.delete(kind)
        else if (resetAt !== null) exhausted.set(kind, { at: resetAt })
      }
      const isSpent = exhaustedWindows(report, now).length > 0
      if (isSpent) account.spends++
      if (isSpent && hold && hold.endedBy !== 'any') hold.endedBy = 'none'
      const releaseAt = observedReleaseTime(account)
      if (releaseAt) {
        if (releaseAt > (hold?.releaseAt ?? 0)) holdUntil(account, hold ?? newHold(false), releaseAt)
      } else if (isSpent && hold?.releaseAt && hold.releaseAt - now <= imminentMs) holdUntil(account, hold, null)
    },

    captureUsageReset(scope) {
      const account = accountOf(scope)
      const { spends } = account
      const captured = new Map(account.exhausted)
      const endingAfterReset = (): EndingReading => (account.spends === spends ? 'current' : 'none')
      let step: 'begun' | 'confirmed' | 'finished' = 'begun'
      if (account.hold) account.hold.endedBy = 'none'
      account.captures++
      return {
        confirm() {
          if (step !== 'begun' || !isCurrent(account)) return
          step = 'confirmed'
          for (const [kind, record] of captured)
            if (account.exhausted.get(kind) === record) account.exhausted.delete(kind)
          if (!account.hold) return
          account.hold.endedBy = endingAfterReset()
          holdUntil(account, account.hold, observedReleaseTime(account) ?? null)
        },
        finish(result) {
          if (step === 'finished' || !isCurrent(account)) return
          const isConfirmed = step === 'confirmed'
          const { hold } = account
          step = 'finished'
          account.captures--
          if (isConfirmed && result) {
            if (hold) hold.endedBy = endingAfterReset()
            return applyUsage(scope, result)
          }
          account.spends++
          if (!hold) return
          hold.endedBy = 'none'
          // No reading may end it now, so it needs a time of its own.
          holdUntil(account, hold, hold.releaseAt ?? Date.now() + releaseRetryMs)
        },
      }
    },

    retireUsageScope(scope) {
      if (isDisposed) return
      const retired = accountOf(scope)
      const waiting = heldSessions(retired).filter((id) => retired.hold || !port.getSession(id))
      const sessionIds = [...waiting, ...inScope(retired, releases.listInFlight())]
      clearTimeout(retired.hold?.timer)
      accounts.delete(slotKeyOf(scope))
      if (!retired.hold && sessionIds.length === 0) return
      holdUntil(
        accountOf(scope),
        { ...newHold(true), endedBy: 'current', durableSessionIds: new Set(sessionIds) },
        null,
      )
    },

    restoreFromDurableQueue() {
      const held = port.getQuotaHeldSessions()
      const rows = [...held, ...port.listResetWaits()].flatMap((row) => {
        const scope = port.sessionScope(row.sessionId)
        return scope ? [{ row, account: accountOf(scope) }] : []
      })
      for (const [account, group] of Map.groupBy(rows, (one) => one.account)) {
        const hold = account.hold ?? { ...newHold(group[0]!.row.fromUsage === true), restoredAt: Date.now() }
        for (const { row } of group) if (held.includes(row)) hold.durableSessionIds.add(row.sessionId)
        const times = group.flatMap(({ row }) => row.releaseAt ?? [])
        // No reading will ever come for an account without a plan.
        const unknown = hasPlanUsage(account.scope) ? null : Date.now()
        holdUntil(account, hold, hold.releaseAt ?? (times.length > 0 ? Math.min(...times) : unknown))
      }
    },

    dispose() {
      isDisposed = true
      for (const { hold } of accounts.values()) clearTimeout(hold?.timer)
      tracker.clear()
    },
  }
}
