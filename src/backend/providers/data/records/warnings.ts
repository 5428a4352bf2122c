/*
 * Turns the warnings of the integrations into those that the rest of the program shows, and sums
 * up what they mean. `toProviderWarnings` does the conversion, and the page and lookup functions
 * build on it before they group or classify. `pageReadWarnings` then lets `appendReadGapWarnings`
 * add general warnings for gaps that nothing else explains. The ends of rate limits are shared
 * state, held in a weak map beside the warnings, so they are found only through the very object
 * that the conversion made.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import {
  classifyProviderWarning,
  providerWarningKey,
  type ProviderWarning,
} from '#common/providers/coverage/provider-warnings.ts'
import { failureKindOf, gravestClass } from '#common/providers/coverage/read-failures.ts'
import { providerIdOf } from '#common/providers/integration-ids.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ReadFailureKind } from '#common/providers/read-health.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import { errorMessage } from '#common/text/error-message.ts'

/**
 * When the rate limit of a warning ends, in milliseconds since the epoch. It isn't part of the warning, so that pages
 * don't get it.
 */
const rateLimitEnds = new WeakMap<ProviderWarning, number>()

/**
 * The lookup goes by object identity. A copy of a warning, made by spreading or by JSON, has no
 * entry and gives undefined, as does a warning without a reset time.
 */
export const rateLimitEndOf = (warning: ProviderWarning): number | undefined => rateLimitEnds.get(warning)

/**
 * An authentication failure that has a scope concerns just that part, so `isAuth` is cleared for
 * it and the connection as a whole isn't reported as refused. A missing connection sets `isAuth`
 * in any case. Selectors other than organizations and projects are left out.
 */
export function toProviderWarnings(warnings: readonly IntegrationWarning[]): ProviderWarning[] {
  return warnings.map(
    ({ providerId, connectionId, message, kind, isAuth, scope, cause, selector, omission, resetAt }) => {
      // Fields without a value are removed rather than set to undefined. An id that `providerIdOf`
      // doesn't know is kept as it came, so the warning isn't lost.
      const warning: ProviderWarning = withoutUndefined({
        providerId: providerIdOf(providerId) ?? providerId,
        tokenId: connectionId,
        message,
        isAuth: kind === 'no-connection' || (isAuth && !scope),
        kind,
        scope:
          scope &&
          withoutUndefined({
            resourceId: scope.resourceId,
            projectId: scope.projectId,
            repositoryId: scope.repositoryId,
          }),
        cause: cause && withoutUndefined({ reason: cause.reason, code: cause.code, remedyUrl: cause.remedyUrl }),
        selector: selector?.kind === 'org' || selector?.kind === 'project' ? { ...selector } : undefined,
        omission: omission && withoutUndefined(omission),
      })
      // `resetAt` is in seconds and the map holds milliseconds: 1,700,000,000 becomes
      // 1,700,000,000,000. The comparison with undefined lets a reset time of 0 through.
      if (resetAt !== undefined) rateLimitEnds.set(warning, resetAt * 1000)
      return warning
    },
  )
}

/** The warning for a read that threw. Reads of the integrations do that only when something unforeseen happens. */
export const errorWarning = (
  { providerId, connectionId }: { providerId: ProviderId; connectionId: string },
  err: unknown,
): ProviderWarning => ({
  providerId,
  tokenId: connectionId,
  message: errorMessage(err),
  kind: 'other',
  isAuth: false,
})

/**
 * Keeps the first warning of each key, in the order of the lists, so an earlier list wins over a
 * later one. A group has at least one member, which is why `first` exists.
 */
export const distinctWarnings = (...lists: (readonly ProviderWarning[])[]): ProviderWarning[] =>
  [...Map.groupBy(lists.flat(), providerWarningKey).values()].map(([first]) => first!)

export const warningClassOf = (warnings: readonly ProviderWarning[], providerId: ProviderId) =>
  gravestClass(warnings.filter((warning) => warning.providerId === providerId))

/**
 * The providers of which something is missing. Those aren't among them whose read failed only because the requested
 * thing doesn't exist there.
 */
export function warnedProviders(warnings: readonly ProviderWarning[]): Set<ProviderId> {
  const isAnswer = (warning: ProviderWarning) => classifyProviderWarning(warning) === 'selectorMiss'
  const groups = [...Map.groupBy(warnings, ({ providerId }) => providerId)]
  return new Set(groups.flatMap(([providerId, own]) => (own.every(isAnswer) ? [providerId] : [])))
}

export function appendReadGapWarnings(
  warnings: readonly ProviderWarning[],
  providerId: ProviderId,
  {
    readFailed,
    unexpectedGap,
    hasDroppedItems,
  }: { readFailed: boolean; unexpectedGap: boolean; hasDroppedItems: boolean },
): ProviderWarning[] {
  // Taken from the warnings as they came in, before anything is added, so the additions below
  // don't influence each other.
  const known = warningClassOf(warnings, providerId)
  // The additions go into a copy; the caller's list stays as it was.
  const all = [...warnings]
  const add = (kind: string, message: string) => all.push({ providerId, message, isAuth: false, kind })
  // A failed read gets the general warning only if the provider has no classified one yet. An
  // unexpected gap gets it also beside `scopeDenied`, because a denied scope doesn't account for a
  // gap that nobody expected. With `scopeDenied` known, `readFailed` alone therefore adds nothing,
  // while `unexpectedGap` does.
  if ((readFailed && !known) || (unexpectedGap && (!known || known === 'scopeDenied'))) {
    add('other', 'Some requested results could not be loaded.')
  }
  // Independent of the condition above: skipped items are reported even when another warning
  // already explains a failure.
  if (hasDroppedItems) add('unreadable-items', 'Some results were skipped because their fields could not be read.')
  return all
}

/** The problems that an integration reports for one page. */
export interface PageTrouble {
  warnings: readonly IntegrationWarning[]
  fetchFailed?: boolean
  requestFailed?: boolean
  unexpectedGap?: boolean
}

export function pageReadWarnings(read: PageTrouble, providerId: ProviderId, dropped: number): ProviderWarning[] {
  const { fetchFailed, requestFailed, unexpectedGap } = read
  const warnings = toProviderWarnings(read.warnings)
  if (dropped === 0 && !requestFailed && !unexpectedGap) return warnings
  const isSilent = requestFailed === undefined && unexpectedGap === undefined && fetchFailed === true
  // A provider that has any warning, be it one that explains the failure or an omission, gets no further one for it.
  const readFailed = requestFailed === true || unexpectedGap === true || isSilent
  return appendReadGapWarnings(warnings, providerId, {
    readFailed,
    unexpectedGap: unexpectedGap === true,
    hasDroppedItems: dropped > 0,
  })
}

/**
 * Writes one log entry per warning, with nested fields flattened. The token id and the remedy URL
 * are not logged.
 */
export function logProviderWarnings(logger: ScopedLogger, label: string, warnings: readonly ProviderWarning[]): void {
  for (const { providerId, isAuth, kind, omission, scope, selector, cause, message } of warnings) {
    logger.warn(`${label} warning`, {
      providerId,
      isAuth,
      kind,
      omissionKind: omission?.kind,
      omissionRecovery: omission?.recovery,
      scope,
      selectorKind: selector?.kind,
      selectorValue: selector?.value,
      causeReason: cause?.reason,
      causeCode: cause?.code,
      message,
    })
  }
}

export interface LookupFailureSummary {
  failure?: ReadFailureKind
  /**
   * Set only when nothing failed as a whole; `lookupFailureSummary` fills this or `failure`, not
   * both.
   */
  targetFailures?: { key: string; failure: ReadFailureKind; warnings: ProviderWarning[] }[]
}

/** Describes what failed in a batched lookup: all of it, or single targets. */
export function lookupFailureSummary(warnings: readonly IntegrationWarning[]): LookupFailureSummary {
  // One rate limit anywhere decides for the whole batch, even if its warning names single targets.
  // It has to come first, because the steps below would tie it to those targets.
  if (warnings.some(({ kind }) => kind === 'rate-limit')) return { failure: 'rate-limit' }
  // A warning with no target keys, or with an empty list of them, concerns the whole batch. If
  // such warnings amount to a failure, the single targets aren't looked at.
  const overall = failureKindOf(toProviderWarnings(warnings.filter(({ targetKeys }) => !targetKeys?.length)))
  if (overall) return { failure: overall }
  // A set, since several warnings can name the same target.
  const keys = new Set(warnings.flatMap(({ targetKeys = [] }) => targetKeys))
  const targetFailures = [...keys].flatMap((key) => {
    // A warning that names two targets is counted for both. Two warnings with the keys a and a, b
    // give a both of them and b only the second.
    const own = toProviderWarnings(warnings.filter(({ targetKeys }) => targetKeys?.includes(key)))
    const failure = failureKindOf(own)
    return failure && failure !== 'rate-limit' ? [{ key, failure, warnings: own }] : []
  })
  // An empty object means that no warning amounted to a failure.
  return targetFailures.length > 0 ? { targetFailures } : {}
}
