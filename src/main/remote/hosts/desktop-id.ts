import { randomUUID } from 'node:crypto'
import { textOf } from '#common/json/read.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

const desktopIdKey = 'remote.desktopId'

/**
 * The id by which hosts know this profile of this computer. Made at random, since two computers may be set up alike.
 */
export function readDesktopId(db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>): string {
  const stored = textOf(db.getSettingParsed(desktopIdKey))
  if (stored) return stored
  const made = randomUUID()
  db.setSetting(desktopIdKey, JSON.stringify(made))
  return made
}
