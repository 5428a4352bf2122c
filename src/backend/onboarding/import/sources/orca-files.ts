/** Where Orca keeps its state. Its files are known by what they hold, not by their names. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseJson, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import {
  ExternalDatabaseError,
  findDatabaseWith,
  readExternalDatabase,
  type ExternalDatabase,
} from '../external-database.ts'
import { readJsonFiles } from '../external-files.ts'
import type { ImportListOptions } from '../import-source.ts'

const domains = ['repos', 'worktreeMeta', 'workspaceSession'] as const

/** The documents that one profile stored. */
export type OrcaDocuments = Partial<Record<(typeof domains)[number], unknown>>

/**
 * An id becomes a path segment under the profiles folder. The pattern allows no dots or slashes,
 * so "../up" is refused and cannot lead out of it.
 */
const profileIdPattern = /^[\w-]{1,128}$/

const isProfilesIndex = (value: unknown): value is JsonRecord =>
  isRecord(value) && ('activeProfileId' in value || 'profiles' in value)
const isState = (value: unknown): value is JsonRecord => isRecord(value) && domains.some((domain) => domain in value)

/**
 * One key of either shape is enough, so this says that state is there and not that it can be read
 * in full.
 */
export const hasOrcaState = (folder: string): boolean =>
  existsSync(folder) && readJsonFiles(folder).some(({ value }) => isProfilesIndex(value) || isState(value))

/** Fails when a profile's database is in use, or when none of the profiles can be read. */
export function readOrcaDocuments(folder: string, options: ImportListOptions): OrcaDocuments[] {
  const found: OrcaDocuments[] = []
  let unreadable: ExternalDatabaseError | undefined
  // Stays true once any profile had a database, even one that failed. It decides below whether the
  // state file at the top may be used.
  let hasDatabase = false
  for (const id of readProfileIds(folder, options)) {
    const profile = join(folder, 'profiles', id)
    try {
      const database = findDatabaseWith(profile, ['profile_state_documents'])
      hasDatabase ||= database !== undefined
      const documents = database
        ? readExternalDatabase(database, (db) => readDatabaseDocuments(db, options))
        : readStateFile(profile)
      if (documents) found.push(documents)
    } catch (err) {
      // Only an unreadable database is put aside so that the remaining profiles get their turn.
      // Every other error ends the listing at once.
      if (!(err instanceof ExternalDatabaseError) || err.kind !== 'unreadable') throw err
      hasDatabase = true
      unreadable ??= err
    }
  }
  if (found.length === 0) {
    if (unreadable) throw unreadable
    // The file at the top of the folder is a fallback for folders in which no profile has a
    // database. With one present, an empty result stays empty.
    const state = hasDatabase ? undefined : readStateFile(folder)
    return state ? [state] : []
  }
  // Some profiles could be read, so the failed ones cost a single report instead of the whole
  // listing.
  if (unreadable) options.onUnrecognized?.('malformed')
  return found
}

/** The ids of the profiles, the active one first. */
function readProfileIds(folder: string, { onUnrecognized }: ImportListOptions): string[] {
  const index = readJsonFiles(folder).find(({ value }) => isProfilesIndex(value))?.value
  if (!isProfilesIndex(index)) return []
  const { activeProfileId, profiles } = index
  if (typeof activeProfileId !== 'string' && !Array.isArray(profiles)) {
    onUnrecognized?.('malformed')
    return []
  }
  // The set keeps first positions, so an active p1 that the list names again stays in front: p1,
  // p1, ../up, p2 becomes p1, p2. The order matters because the first document to name a
  // worktree's path keeps it.
  const ids = [activeProfileId, ...recordsOf(profiles).map(({ id }) => id)].map(textOf)
  return [...new Set(ids.filter((id) => id !== undefined && profileIdPattern.test(id)))] as string[]
}

function readStateFile(folder: string): OrcaDocuments | undefined {
  const state = readJsonFiles(folder).find(({ value }) => isState(value))?.value
  return isState(state) ? state : undefined
}

function readDatabaseDocuments(db: ExternalDatabase, { onUnrecognized }: ImportListOptions): OrcaDocuments | undefined {
  const columns = db.columnsOf('profile_state_documents')
  if (!columns.has('domain') || !columns.has('payload')) {
    onUnrecognized?.('missing-table')
    return undefined
  }
  // Without the column the query still returns a revision, but a null one. It fails the number
  // check below, and the whole payload is used.
  const revision = columns.has('revision') ? 'revision' : 'NULL AS revision'
  const rows = db.rows(`SELECT domain, payload, ${revision} FROM profile_state_documents`)
  const isSplit =
    db.columnsOf('profile_state_document_parts_meta').has('legacy_revision') &&
    db.columnsOf('profile_state_document_parts').has('ordinal')

  const documents: OrcaDocuments = {}
  for (const domain of domains) {
    const row = rows.find((each) => each.domain === domain)
    if (!row) continue
    // Parts that belong to another revision are older than the whole document.
    const hasParts =
      isSplit &&
      typeof row.revision === 'number' &&
      db.rows('SELECT legacy_revision FROM profile_state_document_parts_meta WHERE domain = ?', domain)[0]
        ?.legacy_revision === row.revision
    // With revision 4 in both tables the parts are joined. With 2 on the document and 1 on the
    // parts, the payload is parsed instead.
    const value = hasParts ? joinParts(db, domain) : parseJson(String(row.payload))
    // Only this domain is lost. The others are still returned, and the readers treat a missing one
    // as empty.
    if (value === undefined) onUnrecognized?.('malformed')
    else documents[domain] = value
  }
  return documents
}

/**
 * Puts a document together again that the database keeps in parts. Each part is one member of an object, or one item of
 * a list.
 */
function joinParts(db: ExternalDatabase, domain: (typeof domains)[number]): unknown {
  const parts = db
    .rows('SELECT part_key, payload FROM profile_state_document_parts WHERE domain = ? ORDER BY ordinal', domain)
    .map((part) => [String(part.part_key), parseJson(String(part.payload))] as const)
  // One part that does not parse spoils the whole document, so that an incomplete one is not
  // passed on as if it were full.
  if (parts.some(([, value]) => value === undefined)) return undefined
  return domain === 'repos' ? parts.map(([, value]) => value) : Object.fromEntries(parts)
}

/** What the agents of all profiles left behind. None when no database can be read. */
export function readOrcaRecords(folder: string, { onUnrecognized }: ImportListOptions): JsonRecord[] {
  try {
    const path = findDatabaseWith(folder, ['agent_session_records'])
    const records =
      path &&
      readExternalDatabase(path, (db) => {
        if (db.columnsOf('agent_session_records').has('record_json'))
          return db.rows('SELECT record_json FROM agent_session_records')
        onUnrecognized?.('missing-table')
        return []
      })
    // Rows whose JSON is broken drop out here without a report. The fallback to an empty list
    // covers a folder that has no such database.
    return recordsOf((records || []).map((row) => parseJson(String(row.record_json))))
  } catch (err) {
    if (!(err instanceof ExternalDatabaseError) || err.kind !== 'unreadable') throw err
    onUnrecognized?.('malformed')
    return []
  }
}
