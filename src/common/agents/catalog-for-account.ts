import { catalogKeyOf, type CapabilityWireRecord, type ModelCatalog } from './capabilities.ts'

/** What an account sees of an agent that lends no catalogue to it. */
export const noCatalog = {
  availableModes: [],
  currentModeId: null,
  configOptionsByModel: {},
  defaultModelId: null,
  launchOptionsUnverified: true,
} satisfies ModelCatalog

export function overlayCatalog<View extends ModelCatalog>(view: View, catalog: ModelCatalog): View {
  const { availableModes, currentModeId, configOptionsByModel, defaultModelId, launchOptionsUnverified } = catalog
  const overlaid = { ...view, availableModes, currentModeId, configOptionsByModel, defaultModelId }
  // The spread carried over the flag of the view's former catalogue. Unless it is dropped here, a
  // catalogue without the flag would still count as unverified.
  delete overlaid.launchOptionsUnverified
  return launchOptionsUnverified ? { ...overlaid, launchOptionsUnverified } : overlaid
}

/** The catalogue that stands in for accounts without one: the preferred one where it exists, else the newest. */
export function chooseFallbackKey(
  catalogs: Readonly<Record<string, { lastUpdatedAt: string }>>,
  preferred: string | undefined,
): string | undefined {
  if (preferred !== undefined && Object.hasOwn(catalogs, preferred)) return preferred
  // The sort works on a fresh array, and without catalogues the answer is undefined.
  return Object.entries(catalogs).toSorted(([, a], [, b]) => b.lastUpdatedAt.localeCompare(a.lastUpdatedAt))[0]?.[0]
}

export function catalogForAccount(
  record: CapabilityWireRecord,
  accountId: string | null,
): CapabilityWireRecord & { catalogAccountKey: string | null; catalogIsFallback: boolean } {
  const { modelCatalogs: catalogs = {}, requiresOwnCatalog, fallbackCatalogKey } = record
  const ownKey = catalogKeyOf(accountId)
  const isOwn = Object.hasOwn(catalogs, ownKey)
  if (!isOwn && requiresOwnCatalog) return { ...record, ...noCatalog, catalogAccountKey: null, catalogIsFallback: true }
  const key = isOwn ? ownKey : chooseFallbackKey(catalogs, fallbackCatalogKey)
  // With no catalogue to lend, the record's own models stay, and they don't count as a fallback.
  if (key === undefined) return { ...record, catalogAccountKey: null, catalogIsFallback: false }
  return { ...overlayCatalog(record, catalogs[key]!), catalogAccountKey: key, catalogIsFallback: !isOwn }
}
