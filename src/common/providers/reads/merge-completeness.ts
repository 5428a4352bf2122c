/*
 * Combines the completeness metadata of two reads into one. Failures and omissions of both sides
 * are concatenated, and `fold` joins those with the same identity while keeping the order of first
 * appearance. The merge mode matters only for skipped items, where it decides how those without a
 * key are counted. The inputs are not changed, but a lone input is returned as it is, without
 * folding.
 */
import type {
  CollectionScope,
  ProviderReadFailure,
  ProviderReadMetadata,
  ProviderReadOmission,
  ReadCompleteness,
  SkippedItems,
} from './read-metadata.ts'

/** `overlapping`: the two reads may have covered the same items. `disjoint`: they are successive pages of one read. */
export type MergeMode = 'overlapping' | 'disjoint'

/**
 * Ordered from best to worst, since `worseCompleteness` compares positions.
 */
const bySeverity: readonly ReadCompleteness[] = ['complete', 'unknown', 'partial']

export const worseCompleteness = (a: ReadCompleteness, b: ReadCompleteness): ReadCompleteness =>
  bySeverity.indexOf(b) > bySeverity.indexOf(a) ? b : a

type Metadata = ProviderReadMetadata
/**
 * The overloads let a caller who surely has one side use the result without a check for undefined.
 */
export function mergeCompleteness(a: Metadata, b: Metadata | undefined, mode?: MergeMode): Metadata
export function mergeCompleteness(a: Metadata | undefined, b: Metadata, mode?: MergeMode): Metadata
export function mergeCompleteness(a?: Metadata, b?: Metadata, mode?: MergeMode): Metadata | undefined
export function mergeCompleteness(a?: Metadata, b?: Metadata, mode: MergeMode = 'overlapping') {
  if (!a || !b) return a ?? b
  const failures = fold([...(a.failures ?? []), ...(b.failures ?? [])], failureIdentity, (earlier, later) =>
    foldFailures(earlier, later, mode),
  )
  // The higher total wins and a tie keeps the earlier entry. With -1 for a missing total, even a
  // known 0 beats none.
  const omissions = fold([...(a.omissions ?? []), ...(b.omissions ?? [])], omissionIdentity, (earlier, later) =>
    (later.totalCount ?? -1) > (earlier.totalCount ?? -1) ? later : earlier,
  )
  return {
    completeness: worseCompleteness(a.completeness, b.completeness),
    ...(failures.length > 0 && { failures }),
    ...(omissions.length > 0 && { omissions }),
  }
}

function fold<Entry>(entries: Entry[], identity: (entry: Entry) => string, join: (a: Entry, b: Entry) => Entry) {
  const folded = new Map<string, Entry>()
  for (const entry of entries) {
    const key = identity(entry)
    const earlier = folded.get(key)
    // Setting a key that a Map already holds keeps its position, so a joined entry stays where the
    // first one was.
    folded.set(key, earlier ? join(earlier, entry) : entry)
  }
  return [...folded.values()]
}

const scopeIdentity = (scope: CollectionScope | undefined) => [
  scope?.providerId,
  scope?.resourceId,
  scope?.projectId,
  scope?.repositoryId,
]

/** The message about skipped items names them, so it differs from page to page and is no part of the identity. */
const failureIdentity = ({ kind, scope, message, skippedItems, credentialRefused = false }: ProviderReadFailure) =>
  JSON.stringify([kind, scopeIdentity(scope), credentialRefused, skippedItems ? null : message])

const omissionIdentity = ({ kind, scope, limit, recovery, sort }: ProviderReadOmission) =>
  JSON.stringify([kind, scopeIdentity(scope), limit, recovery, sort])

function foldFailures(earlier: ProviderReadFailure, later: ProviderReadFailure, mode: MergeMode): ProviderReadFailure {
  // Ordinary failures meet here only with equal messages, so the earlier one can stand for both.
  if (!earlier.skippedItems || !later.skippedItems) return earlier
  const { message } = later.skippedItems.keys.length > earlier.skippedItems.keys.length ? later : earlier
  return { ...earlier, message, skippedItems: mergeSkippedItems(earlier.skippedItems, later.skippedItems, mode) }
}

function mergeSkippedItems(a: SkippedItems, b: SkippedItems, mode: MergeMode): SkippedItems {
  const keys = [...new Set([...a.keys, ...b.keys])]
  const [unnamedA, unnamedB] = [Math.max(0, a.total - a.keys.length), Math.max(0, b.total - b.keys.length)]
  // Items without a key cannot be compared. Successive pages hold different ones, so their counts
  // add up; overlapping reads may have skipped the same ones, so the larger count is taken. Say 2
  // keys of 5 items meet 2 keys of 3, with one key shared: 3 keys remain, and the total is 3 + 3 +
  // 1 = 7 when disjoint, 3 + 3 = 6 when overlapping.
  const unnamed = mode === 'disjoint' ? unnamedA + unnamedB : Math.max(unnamedA, unnamedB)
  return { keys, total: keys.length + unnamed, complete: a.complete && b.complete }
}
