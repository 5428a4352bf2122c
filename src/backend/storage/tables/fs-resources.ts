/*
 * Stores the folders and files of the catalog, found by id or by a key derived from their path.
 * Rows leave through `toRecords`, which drops that key and works out trust afresh from the row's
 * own flag and the trusted folders. Places that no task owns are also kept in step with the
 * removed locations: adding one clears its entry, removing one writes it. Writes that touch a row
 * mark the catalog as changed, and those that combine several steps run in a transaction.
 */
import { randomUUID } from 'node:crypto'
import type { FsResourceRecord } from '#common/repositories/catalog.ts'
import type { TableContext } from '../table-context.ts'
import { locationKey, normalizeLocation } from './location-keys.ts'
import { createRecordTable, flag, nullable, number, oneOf, text, type Changes } from './record-table.ts'
import type { RemovedLocationStore } from './removed-locations.ts'
import type { TrustedFolderStore } from './trusted-folders.ts'

/**
 * A row as stored. `trustedVia` has no column because it is computed on reading, and `pathKey`
 * stays inside this store.
 */
type FsResourceColumns = Omit<FsResourceRecord, 'trustedVia'> & { pathKey: string }

/**
 * The path is missing here because it may only change together with its key, as in
 * `relocateOwnedFsResource`.
 */
type Editable = Pick<FsResourceRecord, 'name' | 'description' | 'trusted'>

export type NewFsResource = Pick<FsResourceRecord, 'kind' | 'path' | 'name'> &
  Partial<Pick<FsResourceRecord, 'description' | 'trusted' | 'ownerTaskId' | 'mimeType' | 'sizeBytes'>>

export interface FsResourceStore {
  getFsResource(id: string): FsResourceRecord | undefined
  listFsResources(): FsResourceRecord[]
  /** Adds a place and answers the stored resource. A place that is known already stays unchanged. */
  addFsResource(resource: NewFsResource): FsResourceRecord
  updateFsResource(id: string, patch: Partial<Editable>): FsResourceRecord | undefined
  /** Moves a task's own file. Undefined when no task owns it any more, or another resource is at the new path. */
  relocateOwnedFsResource(id: string, path: string, name: string, mimeType?: string): FsResourceRecord | undefined
  /** Removes a place. Discovery will not add it again. */
  removeFsResource(id: string): boolean
  recordFsResourceUse(id: string): void
}

interface Neighbours {
  trustedFolders: TrustedFolderStore
  removedLocations: RemovedLocationStore
}

export function createFsResourceStore(
  context: TableContext,
  { trustedFolders, removedLocations }: Neighbours,
): FsResourceStore {
  const { db, transaction, markCatalog } = context
  const resources = createRecordTable<FsResourceColumns>(
    context,
    'fs_resources',
    {
      id: text,
      kind: oneOf('folder', 'file'),
      path: text,
      pathKey: text,
      name: text,
      description: nullable(text),
      ownerTaskId: nullable(text),
      mimeType: nullable(text),
      sizeBytes: nullable(number),
      trusted: flag,
      addedAt: text,
      lastActivityAt: text,
      useCount: number,
    },
    ['id'],
  )
  const selectAll = resources.select('ORDER BY added_at, id')
  const selectOne = resources.select('WHERE id = ?')
  const selectByKey = resources.select('WHERE path_key = ?')
  // Hands back the path and owner of the deleted row, which `removeFsResource` needs once the row
  // is gone.
  const deleteOne = db.prepare<{ path: string; owner: string | null }>(
    'DELETE FROM fs_resources WHERE id = ? RETURNING path, owner_task_id AS owner',
  )
  // ISO times sort as text, so `max` keeps the last activity from moving backwards when the clock
  // does.
  const recordUse = db.prepare(
    'UPDATE fs_resources SET use_count = use_count + 1, last_activity_at = max(last_activity_at, ?) WHERE id = ?',
  )

  function toRecords(rows: FsResourceColumns[]): FsResourceRecord[] {
    const findTrustedFolder = trustedFolders.createTrustedFolderFinder()
    return rows.map(({ pathKey: _, ...resource }) => {
      const trustedVia = findTrustedFolder(resource.path)
      // A place inside a trusted folder counts as trusted even if its own flag is false. Setting
      // `trusted` to false through `updateFsResource` can therefore still answer a trusted record.
      return { ...resource, trusted: resource.trusted || trustedVia !== null, trustedVia }
    })
  }

  const getFsResource = (id: string) => toRecords(selectOne.all(id))[0]

  function update(id: string, changes: Changes<FsResourceColumns>): boolean {
    const changed = resources.update({ id }, changes)
    if (changed) markCatalog('fsResources')
    return changed
  }

  return {
    getFsResource,
    listFsResources: () => toRecords(selectAll.all()),
    addFsResource({ kind, name, description, trusted, ownerTaskId, mimeType, sizeBytes, ...resource }) {
      const path = normalizeLocation(resource.path)
      const pathKey = locationKey(path)
      const now = new Date().toISOString()
      const times = { addedAt: now, lastActivityAt: now }
      const facts = { kind, name, description, trusted, ownerTaskId, mimeType, sizeBytes }
      return transaction(() => {
        // For a known place the insert adds nothing, and the name, trust and other facts passed in
        // are dropped.
        if (resources.insert({ id: randomUUID(), path, pathKey, ...facts, ...times })) {
          // A task's own file leaves the removed locations alone, just as its removal does not
          // write to them.
          if (!ownerTaskId) removedLocations.clearRemovedLocations([path])
          markCatalog('fsResources')
        }
        // Looks up by key and not by the new id, because a place that was known already has a
        // different id.
        return toRecords(selectByKey.all(pathKey))[0]!
      })
    },
    updateFsResource(id, { name, description, trusted }) {
      // The fields are picked one by one, so other properties of a patch object never reach the
      // table.
      update(id, { name, description, trusted })
      return getFsResource(id)
    },
    relocateOwnedFsResource: (id, path, name, mimeType) =>
      transaction(() => {
        const pathKey = locationKey(path)
        const present = selectByKey.get(pathKey)
        // `== null` covers both an unknown id and a resource without an owner. A resource found at
        // the new path may be this one itself, for instance when only the name changes.
        if (selectOne.get(id)?.ownerTaskId == null || (present && present.id !== id)) return undefined
        update(id, { path: normalizeLocation(path), pathKey, name, mimeType })
        return getFsResource(id)
      }),
    removeFsResource: (id) =>
      transaction(() => {
        const removed = deleteOne.get(id)
        if (!removed) return false
        // Has to share the transaction with the deletion; otherwise a failure in between could
        // leave a removed place that discovery adds again.
        if (!removed.owner) removedLocations.recordRemovedLocations([removed.path])
        markCatalog('fsResources')
        return true
      }),
    recordFsResourceUse(id) {
      if (recordUse.run(new Date().toISOString(), id).changes > 0) markCatalog('fsResources')
    },
  }
}
