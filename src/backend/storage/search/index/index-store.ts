/*
 * Joins six parts over one database into a single flat store, so that callers need not know which
 * part holds a method.
 */
import type { SqliteDatabase } from '#backend/storage/sqlite.ts'
import { createIndexMeta, type IndexMeta } from './index-meta.ts'
import { createTranscriptIndexReads, type TranscriptIndexReads } from './index-reads.ts'
import { createIndexUpkeep, type IndexUpkeep } from './index-upkeep.ts'
import { createTranscriptMatches, type TranscriptMatches } from './matches.ts'
import { createSourceDocs, type SourceDocs } from './source-docs.ts'
import { createSourceStore, type SourceStore } from './sources.ts'

/** Everything that can be done with the index. One thread writes; others use `createTranscriptIndexReads`. */
export type TranscriptIndexStore = TranscriptIndexReads &
  IndexMeta &
  SourceStore &
  SourceDocs &
  IndexUpkeep &
  TranscriptMatches

export function createTranscriptIndexStore(database: SqliteDatabase): TranscriptIndexStore {
  // Shared by the parts that write messages and those that purge and merge, so deletions from both
  // add up in the count that `isMergeDue` reads.
  const meta = createIndexMeta(database.db)
  // Names must differ between parts, as a later spread replaces an earlier member.
  return {
    ...createTranscriptIndexReads(database.db),
    ...meta,
    ...createSourceStore(database),
    ...createSourceDocs(database, meta),
    ...createIndexUpkeep(database, meta),
    ...createTranscriptMatches(database.db),
  }
}
