import type { SqliteMigration } from '../sqlite.ts'
import { settingsMigrations } from './settings.ts'

/** In the order in which they run. A new family goes to the end. */
export const appMigrations: readonly SqliteMigration[] = [...settingsMigrations]
