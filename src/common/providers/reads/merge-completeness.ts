import type { ProviderReadFailure, ProviderReadMetadata, ProviderReadOmission, SkippedItems } from './read-metadata.ts'

/** Two reads that may have covered the same items, or successive pages of one read. */
type MergeMode = 'overlapping' | 'disjoint'

const severity = { complete: 0, unknown: 1, partial: 2 }

export function mergeCompleteness(
  a: ProviderReadMetadata | undefined,
  b: ProviderReadMetadata | undefined,
  mode: MergeMode = 'overlapping',
): ProviderReadMetadata | undefined {
  if (!a || !b) return a ?? b
  const failures = fold([...(a.failures ?? []), ...(b.failures ?? [])], failureIdentity, (earlier, later) =>
    mergeFailures(earlier, later, mode),
  )
  const omissions = fold([...(a.omissions ?? []), ...(b.omissions ?? [])], omissionIdentity, (earlier, later) =>
    (later.totalCount ?? -1) > (earlier.totalCount ?? -1) ? later : earlier,
  )
  return {
    completeness: severity[b.completeness] > severity[a.completeness] ? b.completeness : a.completeness,
    ...(failures.length > 0 && { failures }),
    ...(omissions.length > 0 && { omissions }),
  }
}

const fold = <Entry>(entries: Entry[], identity: (entry: Entry) => string, merge: (a: Entry, b: Entry) => Entry) =>
  [...Map.groupBy(entries, identity).values()].map((equal) => equal.reduce(merge))

const failureIdentity = ({ kind, scope, skippedItems, message }: ProviderReadFailure) =>
  JSON.stringify([kind, scope, skippedItems ? null : message])

const omissionIdentity = ({ kind, scope, limit, sort }: ProviderReadOmission) =>
  JSON.stringify([kind, scope, limit, sort])

function mergeFailures(earlier: ProviderReadFailure, later: ProviderReadFailure, mode: MergeMode): ProviderReadFailure {
  const [a, b] = [earlier.skippedItems, later.skippedItems]
  if (!a || !b) return earlier
  const keys = [...new Set([...a.keys, ...b.keys])]
  const total = mode === 'disjoint' ? a.total + b.total : Math.max(a.total, b.total, keys.length)
  const skippedItems: SkippedItems = { keys, total, complete: a.complete && b.complete }
  return { ...earlier, message: (b.keys.length > a.keys.length ? later : earlier).message, skippedItems }
}
