/** How completely a read over several providers succeeded. */
import { isSelfHostedProvider, type ProviderId } from '../provider-ids.ts'

export interface InstallationReadCoverage {
  providerId: ProviderId
  installation: string
  /** The connection that read it. */
  tokenId: string
  incomplete?: boolean
}

/** Empty for a complete read. A failure that names no provider is one of the whole read, and concerns every provider. */
export interface ReadCoverage {
  fetchFailed?: boolean
  failedProviderIds?: ProviderId[]
  /** Providers that answered something, but not everything. */
  incompleteProviderIds?: ProviderId[]
  /** A record has both lists of connections, or neither. */
  failedConnectionIds?: string[]
  incompleteConnectionIds?: string[]
  installationReadCoverage?: InstallationReadCoverage[]
}

type LooseCoverage = {
  [Key in keyof ReadCoverage]: ReadCoverage[Key] extends (infer Entry)[] | undefined
    ? Iterable<Entry> | null
    : ReadCoverage[Key]
}

/** Spread over another record, it clears that record's lists. */
const noConnectionDetail = { failedConnectionIds: undefined, incompleteConnectionIds: undefined }

export const namedProvidersOf = ({
  failedProviderIds = [],
  incompleteProviderIds = [],
}: ReadCoverage): ProviderId[] => [...failedProviderIds, ...incompleteProviderIds]

export const isUnattributedFailure = (record: ReadCoverage): boolean =>
  record.fetchFailed === true && namedProvidersOf(record).length === 0

export const coverageConcerns = (record: ReadCoverage, providerIds: ReadonlySet<ProviderId>): boolean =>
  isUnattributedFailure(record) ||
  (record.fetchFailed === true && namedProvidersOf(record).some((id) => providerIds.has(id)))

const namedConnectionsOf = ({ failedConnectionIds: failed, incompleteConnectionIds: incomplete }: ReadCoverage) =>
  failed && incomplete ? [...failed, ...incomplete] : undefined

/** Whether every connection that the record names is that of one of its own installations. */
const pinsConnections = (record: ReadCoverage) =>
  namedConnectionsOf(record)?.every((id) => record.installationReadCoverage?.some(({ tokenId }) => tokenId === id)) ??
  false

export function normalizeReadCoverage(record: LooseCoverage): ReadCoverage {
  const distinct = <Id>(ids: Iterable<Id> | null | undefined) => [...new Set(ids)]
  const [failedProviderIds, incompleteProviderIds] = [
    distinct(record.failedProviderIds),
    distinct(record.incompleteProviderIds),
  ]
  const normal: ReadCoverage = {
    ...(failedProviderIds.length > 0 && { failedProviderIds }),
    ...(incompleteProviderIds.length > 0 && { incompleteProviderIds }),
    ...(record.failedConnectionIds &&
      record.incompleteConnectionIds && {
        failedConnectionIds: distinct(record.failedConnectionIds),
        incompleteConnectionIds: distinct(record.incompleteConnectionIds),
      }),
    ...(record.installationReadCoverage && { installationReadCoverage: [...record.installationReadCoverage] }),
  }
  const hasFailed =
    record.fetchFailed === true || namedProvidersOf(normal).length > 0 || namedConnectionsOf(normal)?.length
  return hasFailed ? { fetchFailed: true, ...normal } : normal
}

/** The part of a record that concerns some providers. */
export function restrictReadCoverage(record: ReadCoverage, providerIds: ReadonlySet<ProviderId>): ReadCoverage {
  const isKept = (id: ProviderId) => providerIds.has(id)
  const entries = record.installationReadCoverage?.filter(({ providerId }) => isKept(providerId))
  const kept = entries ? { installationReadCoverage: entries } : {}
  if (!coverageConcerns(record, providerIds)) return kept
  if (isUnattributedFailure(record)) {
    return {
      fetchFailed: true,
      ...(entries && { installationReadCoverage: entries.map((entry) => ({ ...entry, incomplete: true })) }),
    }
  }

  const keepsAll = namedProvidersOf(record).every(isKept)
  const hasDetail = keepsAll || pinsConnections(record)
  const keptOf = (ids: string[] | undefined) =>
    hasDetail ? ids?.filter((id) => keepsAll || entries?.some(({ tokenId }) => tokenId === id)) : undefined
  const restricted = normalizeReadCoverage({
    failedProviderIds: record.failedProviderIds?.filter(isKept),
    incompleteProviderIds: record.incompleteProviderIds?.filter(isKept),
    failedConnectionIds: keptOf(record.failedConnectionIds),
    incompleteConnectionIds: keptOf(record.incompleteConnectionIds),
  })
  return { ...kept, ...restricted, ...(!hasDetail && noConnectionDetail) }
}

/** Joins the coverage of the several reads of one answer. `answered` are the providers that gave rows in it. */
export function mergeReadCoverage(
  records: readonly ReadCoverage[],
  answered: ReadonlySet<ProviderId> = new Set(),
): ReadCoverage {
  const failures = records.filter(({ fetchFailed }) => fetchFailed === true)
  const isUnattributed = failures.some(isUnattributedFailure)
  // A failure that doesn't say which installation it was may have been any of its provider.
  const unpinned = new Set(failures.filter((record) => !pinsConnections(record)).flatMap(namedProvidersOf))
  const entries = records
    .flatMap(({ installationReadCoverage = [] }) => installationReadCoverage)
    .map((entry) => (isUnattributed || unpinned.has(entry.providerId) ? { ...entry, incomplete: true } : entry))
  const coverage = records.some((record) => record.installationReadCoverage)
    ? { installationReadCoverage: entries }
    : {}
  if (failures.length === 0) return coverage
  if (isUnattributed) return { ...coverage, fetchFailed: true, ...noConnectionDetail }

  const hasDetail = failures.every((record) => namedConnectionsOf(record)?.length)
  const failed = new Set(failures.flatMap(({ failedProviderIds = [] }) => failedProviderIds))
  const incomplete = new Set(failures.flatMap(({ incompleteProviderIds = [] }) => incompleteProviderIds))
  for (const id of failed) {
    if ((hasDetail && isSelfHostedProvider(id)) || !(incomplete.has(id) || answered.has(id))) continue
    failed.delete(id)
    incomplete.add(id)
  }
  const detail = hasDetail
    ? {
        failedConnectionIds: failures.flatMap(({ failedConnectionIds = [] }) => failedConnectionIds),
        incompleteConnectionIds: failures.flatMap(({ incompleteConnectionIds = [] }) => incompleteConnectionIds),
      }
    : {}
  const merged = normalizeReadCoverage({ failedProviderIds: failed, incompleteProviderIds: incomplete, ...detail })
  return { ...coverage, ...merged, ...(!hasDetail && noConnectionDetail) }
}

/** The rows of the answer before that a new read leaves standing: those of what it did not read, or could not. */
export function filterRowsByReadCoverage<
  Row extends { providerId: ProviderId; readTarget?: { installation?: string } },
>(rows: readonly Row[], coverage: ReadCoverage, reRead: ReadonlySet<ProviderId>): Row[] {
  if (isUnattributedFailure(coverage)) return [...rows]
  const named = new Set(coverage.fetchFailed ? namedProvidersOf(coverage) : [])
  function wasReadCompletely({ providerId, readTarget }: Row): boolean {
    const entries = coverage.installationReadCoverage?.filter(
      (entry) => entry.providerId === providerId && entry.installation === readTarget?.installation,
    )
    return Boolean(entries?.length && entries.every(({ incomplete }) => !incomplete))
  }
  return rows.filter((row) => !reRead.has(row.providerId) || (named.has(row.providerId) && !wasReadCompletely(row)))
}
