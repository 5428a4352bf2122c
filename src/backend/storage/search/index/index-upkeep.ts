import type { SqliteDatabase } from '#backend/storage/sqlite.ts'
import type { IndexMeta } from './index-meta.ts'

/** Removes deleted conversations from the index, a little at a time. */
export interface IndexUpkeep {
  /** Marks sessions as deleted, so that no search finds them any more. */
  tombstone(sessionIds: string[], at: number): void
  /** Deletes messages of deleted sessions until `shouldStop`, and finally their sources. */
  purgeSlice(shouldStop: () => boolean): { remaining: boolean }
  /** Forgets deletions from before this time whose messages are all gone. */
  pruneTombstones(before: number): void
  /** Whether so much was deleted that merging the full-text index pays. */
  isMergeDue(): boolean
  mergeSlice(shouldStop: () => boolean): void
}

/**
 * How many messages are deleted before the time is looked at again. Each of them also costs work in the full-text
 * index.
 */
const purgedAtOnce = 8
const mergedPagesAtOnce = 64
/** The share of all messages that must have been deleted. */
const dueShare = 0.1

export function createIndexUpkeep({ db, transaction }: SqliteDatabase, meta: IndexMeta): IndexUpkeep {
  const insertTombstone = db.prepare(`
    INSERT INTO tombstones (session_id, deleted_at) SELECT value, ? FROM json_each(?) WHERE true ON CONFLICT DO NOTHING`)
  const ofDeleted = 'session_id IN (SELECT session_id FROM tombstones)'
  const deleteDocs = db.prepare(
    `DELETE FROM docs WHERE id IN (SELECT id FROM docs WHERE ${ofDeleted} LIMIT ${purgedAtOnce})`,
  )
  const selectDoc = db.prepare(`SELECT 1 FROM docs WHERE ${ofDeleted} LIMIT 1`)
  const deleteSources = db.prepare(`DELETE FROM sources WHERE ${ofDeleted}`)
  const prune = db.prepare(`
    DELETE FROM tombstones WHERE deleted_at < ? AND session_id NOT IN (SELECT session_id FROM docs)
      AND session_id NOT IN (SELECT session_id FROM sources)`)
  const countDocs = db.prepare<{ docs: number }>('SELECT count(*) AS docs FROM docs')
  const merge = db.prepare(`INSERT INTO docs_fts (docs_fts, rank) VALUES ('merge', ?)`)
  const countChanges = db.prepare<{ changes: number }>('SELECT total_changes() AS changes')

  /** Merges some pages. False when there was nothing left to merge, which SQLite reports as a single change. */
  function mergePages(pages: number): boolean {
    const before = countChanges.get()!.changes
    merge.run(pages)
    return countChanges.get()!.changes - before >= 2
  }

  return {
    tombstone: (sessionIds, at) =>
      transaction(() => {
        insertTombstone.run(at, JSON.stringify(sessionIds))
        meta.setMeta('purge_pending', '1')
      }),
    purgeSlice: (shouldStop) =>
      transaction(() => {
        let deleted = 0
        let batch: number
        do {
          batch = deleteDocs.run().changes
          deleted += batch
        } while (batch === purgedAtOnce && !shouldStop())
        meta.addDeletions(deleted)
        const remaining = selectDoc.get() !== undefined
        if (!remaining) deleteSources.run()
        return { remaining }
      }),
    pruneTombstones: (before) => void prune.run(before),
    isMergeDue: () => Number(meta.getMeta('deletions') ?? 0) >= countDocs.get()!.docs * dueShare,
    mergeSlice: (shouldStop) =>
      transaction(() => {
        if (meta.getMeta('merge_round') === undefined) {
          meta.setMeta('merge_round', '1')
          // What is deleted from here on may miss this round.
          meta.deleteMeta('deletions')
          // A negative number takes in every segment; the steps that follow go on with them.
          mergePages(-mergedPagesAtOnce)
        }
        while (!shouldStop()) {
          if (mergePages(mergedPagesAtOnce)) continue
          meta.deleteMeta('merge_round')
          return
        }
      }),
  }
}
