import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'

export type NamedKind = 'task' | 'repo'

export interface DeletedEntity {
  id: string
  name: string
  /** Milliseconds. */
  deletedAt: number
}

/** Keeps the names of what was deleted, so that its figures can still be named. */
export interface DeletedNamesRecorder {
  /** To be called before the deletion. A failure is logged and never reaches the caller. */
  remember(entries: { kind: NamedKind; id: string; name: string }[]): void
}

export function createDeletedNamesRecorder({
  database,
  logger,
  now,
}: {
  database: InsightsDatabase
  logger: ScopedLogger
  now: () => number
}): DeletedNamesRecorder {
  return {
    remember(entries) {
      if (entries.length === 0) return
      try {
        const deletedAt = now()
        database.transaction(() => {
          for (const { kind, id, name } of entries) {
            database.run(
              `INSERT INTO deleted_names (kind, id, name, deleted_at) VALUES (?, ?, ?, ?)
               ON CONFLICT DO UPDATE SET name = excluded.name, deleted_at = excluded.deleted_at`,
              [kind, id, name, deletedAt],
            )
          }
        })
      } catch (err) {
        logger.warn('insights deleted names not recorded', { err })
      }
    },
  }
}

/** Finds the name of something deleted; nothing while the database is absent. */
export function findDeletedEntity(
  database: InsightsDatabase | undefined,
  kind: NamedKind,
  id: string,
): DeletedEntity | undefined {
  return listDeletedEntities(database, kind, id)[0]
}

/** The deleted things of a kind, or only the one with the id. */
export function listDeletedEntities(
  database: InsightsDatabase | undefined,
  kind: NamedKind,
  id: string | null = null,
): DeletedEntity[] {
  return (
    database?.all<DeletedEntity>(
      'SELECT id, name, deleted_at AS deletedAt FROM deleted_names WHERE kind = ?1 AND (?2 IS NULL OR id = ?2)',
      [kind, id],
    ) ?? []
  )
}
