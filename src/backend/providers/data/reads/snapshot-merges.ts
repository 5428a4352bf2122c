/*
 * Combines a pull request snapshot with rows from an earlier list or from a separate read, or
 * takes whole providers out of it. Rows read now and rows carried over are kept in two lists,
 * which the functions pass side by side to `withRows`. The snapshot given is not changed in place;
 * the result is returned to the caller.
 */
import { mergePullRequestEntries } from '#common/providers/coverage/pull-request-snapshot.ts'
import {
  filterRowsByReadCoverage,
  namedProvidersOf,
  restrictReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import { rowsOf, withRows, type PullRequestSnapshot } from '../backend/pull-request-snapshot.ts'
import { findTargetOfItem, type ConnectionTarget } from '../backend/read-targets.ts'
import { rescopeReadCoverage } from '../records/list-coverage.ts'
import { asCarried } from '../records/row-kinds.ts'

/** An earlier list, with the connections through which it was read. */
export interface EarlierList {
  rows: ProviderPullRequestRow[]
  /**
   * Needed to tell later whether a row came through a connection that is still in use.
   */
  connectionIds: string[]
}

export const toEarlierList = (snapshot: PullRequestSnapshot): EarlierList => ({
  rows: rowsOf(snapshot),
  connectionIds: snapshot.targets.map(({ connectionId }) => connectionId),
})

/** The rows of connections that are still used for reading. Another connection may belong to another person. */
export function rowsStillServed({ rows, connectionIds }: EarlierList, targets: readonly ConnectionTarget[]) {
  // The target is looked up anew from the row's address. A row is dropped if no target serves it
  // now, or if the target's connection wasn't among those of the earlier list.
  return rows.flatMap((row) => {
    const readTarget = findTargetOfItem(targets, row.providerId, row.pullRequest.url)
    return readTarget && connectionIds.includes(readTarget.connectionId)
      ? [{ providerId: row.providerId, readTarget, row: asCarried(row) }]
      : []
  })
}

/** Adds the earlier rows of connections that could not be read completely. */
export function carryUnread(snapshot: PullRequestSnapshot, earlier: EarlierList | undefined): PullRequestSnapshot {
  // Without a failure, a row that is missing from the new list is really gone, so carrying it over
  // would bring closed pull requests back.
  if (!snapshot.fetchFailed || snapshot.stale || !earlier)
    return withRows(snapshot, snapshot.pullRequests, snapshot.carriedPullRequests)
  // Holds the providers that this snapshot had targets for, whether their reads succeeded or not.
  const reRead = new Set(snapshot.targets.map(({ providerId }) => providerId))
  const kept = filterRowsByReadCoverage(rowsStillServed(earlier, snapshot.targets), snapshot, reRead)
  return withRows(snapshot, snapshot.pullRequests, [...snapshot.carriedPullRequests, ...kept.map(({ row }) => row)])
}

/** Adds rows that were read outside of a sweep. */
export function mergeRows(
  snapshot: PullRequestSnapshot,
  rows: readonly ProviderPullRequestRow[],
  removedUrls: readonly string[],
): PullRequestSnapshot {
  const except = (urls: readonly string[], list: readonly ProviderPullRequestRow[]) => {
    const left = new Set(urls)
    return list.filter(({ pullRequest }) => !left.has(pullRequest.url))
  }
  // Removal wins: a row whose URL is also in `removedUrls` is not added. `groupBy` makes no member
  // for an empty group, hence the defaults.
  const { fresh = [], carried = [] } = Object.groupBy(except(removedUrls, rows), (row) =>
    row.carried ? 'carried' : 'fresh',
  )
  // A pull request that now arrives as carried leaves the list of fresh ones, or it would stand in
  // both.
  const stillOpen = except(
    [...removedUrls, ...carried.map(({ pullRequest }) => pullRequest.url)],
    snapshot.pullRequests,
  )
  return withRows(
    snapshot,
    mergePullRequestEntries(stillOpen, fresh),
    mergePullRequestEntries(except(removedUrls, snapshot.carriedPullRequests), carried),
  )
}

/** Removes everything about these providers from a snapshot, because they have now been read completely. */
export function withoutProviders(
  snapshot: PullRequestSnapshot,
  providerIds: ReadonlySet<ProviderId>,
): PullRequestSnapshot {
  if (providerIds.size === 0) return snapshot
  const ofOthers = <Item extends { providerId: ProviderId }>(items: Item[]) =>
    items.filter(({ providerId }) => !providerIds.has(providerId))
  // Coverage is narrowed to the named providers that remain: with a and b named and b now read
  // completely, only a is left.
  const completeness = restrictReadCoverage(
    snapshot,
    new Set(namedProvidersOf(snapshot).filter((id) => !providerIds.has(id))),
  )
  // No provider of the set is named in `completeness` any more, so each of them ends up as
  // answered and with no gap.
  const rescoped = rescopeReadCoverage(snapshot, {
    providerIds,
    completeness,
    answeredProviderIds: [...providerIds],
    connectionGap: false,
  })
  // The warnings go along with the rows, since they tell of reads that have been replaced.
  return withRows(
    { ...rescoped, warnings: ofOthers(snapshot.warnings) },
    ofOthers(snapshot.pullRequests),
    ofOthers(snapshot.carriedPullRequests),
  )
}
