import type { AppDatabase } from '#backend/storage/app-database.ts'

/** The next agent of the session starts in it. */
export function storeMode(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'updateSessionMetadata'>,
  id: string,
  modeId: string,
): void {
  const row = db.getSessionMetadata(id)
  if (row) db.updateSessionMetadata(id, { overrides: { ...row.overrides, modeId } })
}
