/*
 * Works out how completely a list was read, and restates it when part of the list is read again.
 * `settleListCoverage` turns the raw result of a sweep into what callers see, where a warning
 * takes the place of a bare provider id. `rescopeReadCoverage` later swaps the entries of the
 * reread providers, using `withCoverage` so that nothing of the former coverage stays behind.
 * `readHealthObservation` reduces a read to the failures that concern sign-ins.
 */
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import {
  isUnattributedFailure,
  namedProvidersOf,
  normalizeReadCoverage,
  type ReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import { providerIdOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { warnedProviders } from './warnings.ts'

export type AnsweredCoverage = ReadCoverage & { answeredProviderIds?: ProviderId[] }

/** Replaces the coverage of an answer, with no member of the former one left. */
export function withCoverage<Answer extends ReadCoverage>(answer: Answer, coverage: ReadCoverage): Answer {
  // The members are taken out by name because one that the new coverage lacks would otherwise
  // survive the spread with its old value.
  const {
    fetchFailed: _failed,
    failedProviderIds: _failedProviders,
    incompleteProviderIds: _incompleteProviders,
    failedConnectionIds: _failedConnections,
    incompleteConnectionIds: _incompleteConnections,
    installationReadCoverage: _installations,
    ...rest
  } = answer
  return { ...rest, ...normalizeReadCoverage(coverage) } as Answer
}

export interface Rescope {
  /** The providers that were read again. */
  providerIds: ReadonlySet<ProviderId>
  /**
   * Its provider lists are added to what is kept of the former ones, while its connection and
   * installation lists replace the former ones outright.
   */
  completeness: ReadCoverage
  answeredProviderIds: readonly ProviderId[]
  /**
   * Marks the whole answer as failed, even if no provider is named.
   */
  connectionGap: boolean
  unaccountedProviderIds?: ReadonlySet<ProviderId>
}

/** Completes the answer of a list read after some of its providers were read again. */
export function rescopeReadCoverage<Answer extends AnsweredCoverage>(answer: Answer, rescope: Rescope): Answer {
  const { providerIds, completeness, connectionGap, unaccountedProviderIds } = rescope
  // Old entries of the reread providers give way to the new result. With a and b before and b read
  // again, the outcome is a and b if b failed once more, and a alone if it succeeded.
  const join = (before: ProviderId[] = [], again: readonly ProviderId[] = []) => [
    ...before.filter((id) => !providerIds.has(id)),
    ...again,
  ]
  const isUnattributed = isUnattributedFailure(answer)
  // Connection ids of the former answer are not joined in, so `completeness` must already hold
  // those that still count. A failure that named nobody persists, because rereading some providers
  // can't show that it is over.
  const rescoped = withCoverage(answer, {
    // A failure that named its providers ends with the last of them; the lists say the rest.
    fetchFailed: isUnattributed || connectionGap,
    failedProviderIds: join(answer.failedProviderIds, completeness.failedProviderIds),
    incompleteProviderIds: join(answer.incompleteProviderIds, completeness.incompleteProviderIds),
    failedConnectionIds: completeness.failedConnectionIds,
    incompleteConnectionIds: completeness.incompleteConnectionIds,
    installationReadCoverage: completeness.installationReadCoverage?.map((entry) =>
      isUnattributed || unaccountedProviderIds?.has(entry.providerId) ? { ...entry, incomplete: true } : entry,
    ),
  })
  return {
    ...rescoped,
    answeredProviderIds: [...new Set(join(answer.answeredProviderIds, rescope.answeredProviderIds))],
  }
}

const isPageBound = ({ omission }: ProviderWarning) => omission?.recovery === 'fetch-more'

/**
 * The coverage of a sweep as callers see it. What was left out because of the caller's own limit of pages is no
 * failure.
 */
export function settleListCoverage(
  coverage: { fetchFailed?: boolean; failedProviderIds: IntegrationId[]; incompleteProviderIds: IntegrationId[] },
  warnings: readonly ProviderWarning[],
  {
    selfBounded,
    askedProviderIds,
    forceFailure,
  }: { selfBounded: boolean; askedProviderIds: ProviderId[]; forceFailure: boolean },
) {
  const byProvider = [...Map.groupBy(warnings, ({ providerId }) => providerId)]
  // A provider is bounded only if all its warnings are about pages. A single warning of another
  // kind keeps every one of its warnings in the answer.
  const bounded = new Set(byProvider.flatMap(([id, own]) => (selfBounded && own.every(isPageBound) ? [id] : [])))
  const explained = warnedProviders(warnings)
  // Kept unfiltered, because a failed provider must not count as answered below, even if a warning
  // explains its failure.
  const [failed, incomplete] = [
    coverage.failedProviderIds.map(providerIdOf),
    coverage.incompleteProviderIds.map(providerIdOf),
  ]
  // If a and b failed and only a is explained, b alone is reported as failed. An incomplete
  // provider is also left out when it is merely bounded.
  const reported = {
    failedProviderIds: failed.filter((id) => !explained.has(id)),
    incompleteProviderIds: incomplete.filter((id) => !explained.has(id) && !bounded.has(id)),
  }
  // The general failure flag is cleared only if no name is left to report and a warning explains
  // at least one. A failure that named no provider has nothing to explain it and keeps its flag.
  const isExplained =
    namedProvidersOf(reported).length === 0 && [...failed, ...incomplete].some((id) => explained.has(id))
  // A forced failure is stated without any names, so it can't be taken for the failure of certain
  // providers only.
  return {
    warnings: warnings.filter(({ providerId }) => !bounded.has(providerId)),
    selfBoundedTruncation: selfBounded && warnings.some(isPageBound),
    ...normalizeReadCoverage(
      forceFailure ? { fetchFailed: true } : { fetchFailed: coverage.fetchFailed && !isExplained, ...reported },
    ),
    answeredProviderIds: askedProviderIds.filter((id) => !failed.includes(id)),
  }
}

export interface ReadHealthObservation {
  completeness: Required<Pick<ReadCoverage, 'fetchFailed' | 'failedProviderIds' | 'failedConnectionIds'>> &
    Pick<ReadCoverage, 'incompleteConnectionIds'>
  answeredProviderIds?: ProviderId[]
  answeredConnectionIds?: string[]
  startedAt?: number
}

/** What a finished read proves about the sign-ins that it used. */
export function readHealthObservation(
  read: ReadCoverage,
  evidence: Omit<ReadHealthObservation, 'completeness'>,
): ReadHealthObservation {
  const { incompleteConnectionIds } = read
  const failedProviderIds = namedProvidersOf(read)
  // Connections that were read in part count as failed too. Their own list is passed on beside
  // this one, so the two cases can still be told apart.
  const failedConnectionIds = [...(read.failedConnectionIds ?? []), ...(incompleteConnectionIds ?? [])]
  // Follows from the two lists instead of the read's own flag: one named provider and no
  // connection give 1 > 0, hence true, and two empty lists give false.
  const fetchFailed = failedProviderIds.length + failedConnectionIds.length > 0
  return {
    completeness: {
      fetchFailed,
      failedProviderIds,
      failedConnectionIds,
      ...(incompleteConnectionIds && { incompleteConnectionIds }),
    },
    ...evidence,
  }
}
