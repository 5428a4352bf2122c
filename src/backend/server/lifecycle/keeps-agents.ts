import { settings } from '#contract/settings/values.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Whether the person wants agents to continue when they quit Orvane. */
export const keepsAgents = (db: Pick<AppDatabase, 'getSettingParsed'>): boolean =>
  db.getSettingParsed(settings['general.keep-agents-running'].key) !== false
