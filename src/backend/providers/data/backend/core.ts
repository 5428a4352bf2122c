import type { LogFields, ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import { isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { RequestCounter } from '../cadence/pacing.ts'
import { readHealthObservation } from '../records/list-coverage.ts'
import { errorWarning, logProviderWarnings } from '../records/warnings.ts'
import type { AuthSuppression } from './auth-suppression.ts'
import type { IntegrationLeases } from './leases.ts'
import type { RequestQuota } from './quota.ts'
import type { RateLimitMemory } from './rate-limits.ts'
import { listTargets, scopeOf, targetKey, type ConnectionTarget } from './read-targets.ts'
import { elapsedMs, type ReadTiming } from './timing.ts'

export interface CoreOptions {
  leases: IntegrationLeases
  getProviders: () => Promise<ProviderSummary[]>
  authSuppression: AuthSuppression
  rateLimit: RateLimitMemory
  quota: RequestQuota
  timing: ReadTiming
  counter: RequestCounter
  log: ScopedLogger
}

/** A read of the integrations. Its result is used only while accounts and connections stay the same. */
export interface GuardedRead {
  manager: IntegrationService
  /** The connections of the providers that the read asked for. */
  targets: ConnectionTarget[]
  isCurrent: () => boolean
}

/**
 * What every read through the integrations needs: its connections, the check that it is still current, and the gate
 * before each connection.
 */
export function createBackendCore({
  leases,
  getProviders,
  authSuppression,
  rateLimit,
  quota,
  timing,
  counter,
  log,
}: CoreOptions) {
  let readGeneration = 0
  let writeGeneration = 0

  return {
    log,
    quota,
    timing,
    counter,
    invalidateReads(): void {
      readGeneration++
      leases.invalidate()
    },
    noteWrite(): void {
      writeGeneration++
    },

    /** Runs a read. Answers `stale` when the account, a connection or a pull request was changed meanwhile. */
    async guarded<Answer>(
      options: { reads: (providerId: ProviderId) => boolean; force?: boolean; stale: Answer; outlivesWrites?: boolean },
      read: (guarded: GuardedRead) => Promise<Answer>,
    ): Promise<Answer> {
      const noted = { readGeneration, writeGeneration }
      const lease = leases.acquire()
      const targets = listTargets(await getProviders(), options.reads)
      const isCurrent = () =>
        lease.isCurrent() &&
        noted.readGeneration === readGeneration &&
        (options.outlivesWrites || noted.writeGeneration === writeGeneration)
      if (targets.length > 0) await lease.sync(options.force ?? false)
      if (!isCurrent()) return options.stale
      const answer = await read({ manager: lease.manager, targets, isCurrent })
      return isCurrent() ? answer : options.stale
    },

    /**
     * Reads one connection, unless its rate limit is spent or its token was just refused. `unread` makes the answer for
     * a connection that is held back, and for a read that throws.
     */
    async gated<Answer extends ListAnswer>(
      feature: string,
      target: ConnectionTarget,
      read: () => Promise<Answer>,
      unread: (warning: ProviderWarning) => Answer,
    ): Promise<Answer> {
      const limit = rateLimit.warningFor(target)
      if (limit) return unread(limit)
      const { suppressed, startedAt } = authSuppression.partition(feature, [target])
      const refusal = suppressed.length > 0 && authSuppression.syntheticWarning(feature, target)
      if (refusal) return unread(refusal)

      const answer = await quota.withScope(targetKey(target), read).catch((err: unknown) => {
        if (isCancellation(err)) throw err
        return unread(errorWarning(target, err))
      })
      rateLimit.record(target, answer.warnings)
      const answeredConnectionIds = answer.failedProviderIds?.length ? [] : [target.connectionId]
      authSuppression.observe(
        feature,
        [target],
        answer.warnings,
        readHealthObservation(answer, { answeredConnectionIds, startedAt }),
      )
      return answer
    },

    /** Logs the warnings and the duration of a read that began at `start`. */
    report(label: string, start: number, answer: ListAnswer, fields: LogFields): void {
      const { warnings, fetchFailed = false, failedProviderIds, incompleteProviderIds } = answer
      logProviderWarnings(log, label, warnings)
      const named = {
        ...(failedProviderIds && { failedProviderIds }),
        ...(incompleteProviderIds && { incompleteProviderIds }),
      }
      log.info(`${label} latency`, {
        ms: elapsedMs(start),
        ...fields,
        warnings: warnings.length,
        fetchFailed,
        ...named,
      })
    },
  }
}

export type BackendCore = ReturnType<typeof createBackendCore>

export const readEach = <Item, Answer>(items: readonly Item[], read: (item: Item) => Promise<Answer>) =>
  mapWithConcurrency(items, providerConcurrency, read)

/**
 * The person's account at a provider. On Azure DevOps it has another id in every organization, so each item names its
 * own viewer.
 */
export async function findViewer(
  manager: IntegrationService,
  target: ConnectionTarget,
): Promise<ItemAccount | undefined> {
  return isProjectScopedProvider(target.providerId)
    ? undefined
    : (await manager.getCurrentAccount(scopeOf(target))).account
}
