/*
 * Caches what each agent's program offers, one catalog per adapter and account, as JSON text
 * beside the binary it was read from and the time of the probe. Saving replaces the earlier entry.
 * Reading checks the shape of each catalog again and leaves out those that do not fit, so one bad
 * row does not spoil the list.
 */
import { isRecord, parseJson, textOf, type JsonRecord } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'

/** A choice as the agent's program names it: its id, or a record that has one. */
export type CatalogOption = string | (JsonRecord & ({ id: string } | { value: string }))

/** The models and reasoning efforts that an agent's program offers, read from the program itself. */
export interface LaunchCatalog {
  models?: CatalogOption[]
  /** The reasoning efforts of each model, by model id. */
  effortByModel?: Record<string, CatalogOption[]>
  /**
   * Further members are allowed and survive both storing and reading, since the check looks only
   * at the two above.
   */
  [member: string]: unknown
}

export interface LaunchCatalogRecord {
  adapterId: string
  /** The account; null or absent for the agent's default one. */
  account?: string | null
  binaryPath: string
  binaryIdentity: string
  catalog: LaunchCatalog
  /** Milliseconds. */
  probedAt: number
}

export interface LaunchCatalogStore {
  getLaunchCatalogs(): (LaunchCatalogRecord & { account: string | null })[]
  saveLaunchCatalog(record: LaunchCatalogRecord): void
  deleteLaunchCatalog(adapterId: string, account?: string | null): void
}

type Row = Omit<LaunchCatalogRecord, 'account' | 'catalog'> & { accountKey: string; catalog: string }

export function createLaunchCatalogStore({ db }: TableContext): LaunchCatalogStore {
  const selectAll = db.prepare<Row>(`
    SELECT adapter_id AS adapterId, account_key AS accountKey, binary_path AS binaryPath,
      binary_identity AS binaryIdentity, catalog, probed_at AS probedAt
    FROM launch_catalogs ORDER BY adapter_id, account_key`)
  // The conflict falls on adapter and account, so a new probe overwrites the binary, catalog and
  // time together.
  const save = db.prepare(`
    INSERT INTO launch_catalogs (adapter_id, account_key, binary_path, binary_identity, catalog, probed_at)
    VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET binary_path = excluded.binary_path,
    binary_identity = excluded.binary_identity, catalog = excluded.catalog, probed_at = excluded.probed_at`)
  const deleteOne = db.prepare('DELETE FROM launch_catalogs WHERE adapter_id = ? AND account_key = ?')

  return {
    getLaunchCatalogs: () =>
      selectAll.all().flatMap(({ accountKey, ...row }) => {
        const catalog = readLaunchCatalog(parseJson(row.catalog))
        // An unusable catalog is only skipped; its row stays until it is saved anew or deleted.
        return catalog ? [{ ...row, account: accountKey || null, catalog }] : []
      }),
    // A missing account gets a substitute key, the same one as in `deleteLaunchCatalog`. With
    // null, SQLite would see no conflict between two rows, and `account_key = ?` would find none
    // to delete.
    saveLaunchCatalog: ({ adapterId, account, binaryPath, binaryIdentity, catalog, probedAt }) =>
      void save.run(adapterId, account ?? '', binaryPath, binaryIdentity, JSON.stringify(catalog), probedAt),
    deleteLaunchCatalog: (adapterId, account) => void deleteOne.run(adapterId, account ?? ''),
  }
}

/**
 * Answers the very object it was given, or null if either known member has the wrong shape. Both
 * may be absent, so an empty record passes. A single bad option rejects the whole catalog, whereas
 * an empty list is fine.
 */
export function readLaunchCatalog(value: unknown): LaunchCatalog | null {
  if (!isRecord(value)) return null
  const { models, effortByModel } = value
  if (models !== undefined && !isOptionList(models)) return null
  if (effortByModel !== undefined && !(isRecord(effortByModel) && Object.values(effortByModel).every(isOptionList))) {
    return null
  }
  return value
}

const isOptionList = (value: unknown) => Array.isArray(value) && value.every(isCatalogOption)

/**
 * A record's `value` is consulted only when its `id` is null or undefined: { id: null, value: 'a'
 * } is judged by 'a'.
 */
function isCatalogOption(value: unknown): value is CatalogOption {
  return textOf(isRecord(value) ? (value.id ?? value.value) : value) !== undefined
}
