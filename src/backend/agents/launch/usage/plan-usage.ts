/*
 * Connects the service that reads plan usage with the scheduler that holds accounts at their
 * limit. Usage updates travel over the event bus to the holds, and a change of hold makes the
 * usage service watch that account or stop watching it. Sessions and the history come in through
 * `start`; before that, questions are answered with no hold and reports are dropped.
 */
import type { UsageScope } from '#common/agents/usage.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { settings } from '#contract/settings/values.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter, BusPayloads } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { scopeOfSlot } from '../accounts.ts'
import type { AccountPlaces } from '../accounts/account-places.ts'
import type { QuotaHolds } from '../quota-holds.ts'
import type { AdapterAuthService } from '../sign-in/auth-service.ts'
import type { LimitObservationStore } from './limit-observation-store.ts'
import { createQuotaHoldScheduler, type QuotaHoldScheduler } from './quota-hold-scheduler.ts'
import type { QuotaHoldPort } from './session-releases.ts'
import { createUsageService, maxReportAgeMs, type UsageService } from './usage-service.ts'
import type { UsageServiceOptions } from './usage-state.ts'

/** Services that are built later than this one, because they stand on sessions. */
export interface UsageNeighbours extends Pick<UsageServiceOptions, 'readSessionPlanUsage' | 'probePlanUsage'> {
  sessions: QuotaHoldPort
  history: LimitObservationStore
}

export interface PlanUsage extends QuotaHolds {
  /** Starts to watch usage, and takes up the holds of the last run. Until then no account is held. */
  start(neighbours: UsageNeighbours): UsageService
}

export interface PlanUsageOptions {
  db: Pick<AppDatabase, 'getSettingParsed'>
  events: BackendEventEmitter
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  accounts: AccountPlaces
  signIns: Pick<AdapterAuthService, 'onUsageOwner'>
}

/**
 * Names this subscriber to the usage service. Subscribing and unsubscribing must use the same name
 * to belong together.
 */
const holdCaller = 'quota-hold'
/** How long a failed turn waits for a reading of the usage. The user must not wait longer to hear of it. */
const limitReadingMs = 5000

/** Joins the usage service and the scheduler of holds: each learns what the other found out. */
export function createPlanUsage({ db, events, logger, getAdapterMap, accounts, signIns }: PlanUsageOptions): PlanUsage {
  // Set by `start`. The methods below test it, so they may be called before then.
  let running: { usage: UsageService; holds: QuotaHoldScheduler; stop: () => void } | undefined
  const scopeOf = (adapterId: string, accountId: string | null): UsageScope => ({
    adapterId,
    accountId: accounts.scopes.scope(adapterId, accountId),
  })

  return {
    // Call this once, since `running` has room for just one pair of services.
    start({ sessions, history, ...sources }) {
      const usage = createUsageService({
        getAdapterMap,
        events,
        logger,
        ...sources,
        resolveEnv: ({ adapterId, accountId }) => accounts.envOf(adapterId, accountId),
        listAccountIds: (adapterId) => accounts.scopes.selectable(adapterId).map(({ id }) => id),
        // Only a stored false turns usage off; a setting that was never made leaves it on.
        isUsageEnabled: () => db.getSettingParsed(settings['agents.token-usage'].key) !== false,
        // `holds` is created further down, because the two services need each other. These
        // callbacks may therefore run only after `createUsageService` has returned.
        captureQuotaReset: (scope) => holds.captureUsageReset(scope),
        onScopeEntryChanged: (scope) => holds.retireUsageScope(scope),
        onWindowsObserved({ adapterId: agent, accountId }, windows, at, source) {
          for (const { kind, label, usedPct, resetAt } of windows) {
            // The label keeps windows of one kind apart in the history: kind `k` with label `l` is
            // stored as `k:l`, and without a label as `k`.
            history.observe({
              agent,
              accountId,
              window: label ? `${kind}:${label}` : kind,
              usedPct,
              resetAt,
              source,
              at,
            })
          }
        },
        onReadFailure: (failure) => logger.warn('a reading of usage makes no sense', { ...failure }),
      })
      const holds: QuotaHoldScheduler = createQuotaHoldScheduler({
        port: sessions,
        logger,
        hasPlanUsage: (scope) => usage.hasPlanUsage(scope),
        // Not at once: the usage service may be in the middle of the change that led here.
        onHeldChange: (scope) =>
          queueMicrotask(() => {
            // The hold is looked up when the microtask runs, not when the change was told. If a
            // hold comes and goes before that, the account ends up unwatched, as it should.
            if (!holds.holdFor(scope)) return usage.unsubscribeUsage(scope, holdCaller)
            // Nobody waits for this promise, so its failure has to be caught here. The hold itself
            // stays.
            usage.subscribeUsage(scope, holdCaller).catch((err: unknown) => logger.warn('usage not watched', { err }))
          }),
      })
      const onUsage = ({ adapterId, accountId, result }: BusPayloads['agent-usage-updated']) =>
        holds.applyUsage({ adapterId, accountId }, result)
      events.on('agent-usage-updated', onUsage)
      // When the login behind an account changes, figures that belonged to the former owner must
      // not be taken for those of the new one.
      const stopOwners = signIns.onUsageOwner((adapterId, accountId, owner) =>
        usage.retireUsageForIdentityChange({ adapterId, accountId }, owner),
      )
      const stop = () => {
        events.off('agent-usage-updated', onUsage)
        stopOwners()
      }
      running = { usage, holds, stop }
      // Comes last, when the listeners are in place and `running` is set, so that holds which are
      // taken up again can be seen through `holdFor` and get their usage updates.
      holds.restoreFromDurableQueue()
      return usage
    },

    // The slot alone names the account, so the adapter id isn't needed.
    holdFor: (_, accountSlot) => running?.holds.holdFor(scopeOfSlot(accountSlot)) ?? null,
    async releaseSession(sessionId, reason) {
      await running?.holds.releaseSession(sessionId, reason)
    },
    // Without a producer, the reports of an account count as coming from one source, such as
    // `account:null` for the agent's own login.
    ingestObservedRateLimits(adapterId, accountId, windows, at = Date.now(), producer = `account:${accountId}`) {
      // A transcript that is read again tells of limits that are long gone.
      if (Date.now() - at > maxReportAgeMs) return
      const scope = scopeOf(adapterId, accountId)
      // The same reading goes to both services, with the same time and producer, so neither
      // depends on the other to pass it on.
      running?.holds.noteObservedRateLimits(scope, windows, at, producer)
      running?.usage.ingestObservedRateLimits(scope, windows, at, producer)
    },
    async refreshForLimit(adapterId, accountId, strong) {
      // Before `start` this returns at once, so a failed turn isn't delayed.
      if (running)
        await waitWithTimeout(running.usage.refreshForLimit(scopeOf(adapterId, accountId), strong), limitReadingMs)
    },
    dispose() {
      // The listeners go first, so that no usage update or change of owner reaches a service that
      // has been disposed of.
      running?.stop()
      running?.holds.dispose()
      running?.usage.dispose()
    },
  }
}
