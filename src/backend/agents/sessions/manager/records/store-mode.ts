import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Stores the mode in which the session's next agent starts. */
export function storeMode(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'updateSessionMetadata'>,
  id: string,
  modeId: string,
): void {
  const row = db.getSessionMetadata(id)
  if (row) db.updateSessionMetadata(id, { overrides: { ...row.overrides, modeId } })
}
