import type { SqliteMigration } from '../sqlite.ts'
import { catalogMigrations } from './catalog.ts'
import { inboxWakeEventMigrations } from './inbox-wake-events.ts'
import { orbiterLedgerMigrations } from './orbiter-ledger.ts'
import { pendingPromptMigrations } from './pending-prompts.ts'
import { runningProcessMigrations } from './running-processes.ts'
import { sessionCompanionMigrations } from './session-companions.ts'
import { sessionLogMigrations } from './session-log.ts'
import { sessionMetadataMigrations } from './session-metadata.ts'
import { sessionRemainsMigrations } from './session-remains.ts'
import { settingsMigrations } from './settings.ts'
import { taskMigrations } from './tasks.ts'

/** In the order in which they run. A new family goes to the end. */
export const appMigrations: readonly SqliteMigration[] = [
  ...settingsMigrations,
  ...sessionLogMigrations,
  ...pendingPromptMigrations,
  ...inboxWakeEventMigrations,
  ...sessionMetadataMigrations,
  ...orbiterLedgerMigrations,
  ...taskMigrations,
  ...sessionRemainsMigrations,
  ...catalogMigrations,
  ...sessionCompanionMigrations,
  ...runningProcessMigrations,
]
