import type { SqliteMigration } from '../sqlite.ts'
import { agentMigrations } from './agents.ts'
import { approvalMigrations } from './approvals.ts'
import { archiveMigrations } from './archive.ts'
import { automationRunMigrations } from './automation-runs.ts'
import { begunWorkMigrations } from './begun-work.ts'
import { branchPointMigrations } from './branch-points.ts'
import { catalogMigrations } from './catalog.ts'
import { dashboardMigrations } from './dashboard.ts'
import { draftMigrations } from './drafts.ts'
import { inboxWakeEventMigrations } from './inbox-wake-events.ts'
import { folderImportMigrations } from './folder-imports.ts'
import { linkMigrations } from './links.ts'
import { localAutomationMigrations } from './local-automations.ts'
import { locationMigrations } from './locations.ts'
import { orbiterLedgerMigrations } from './orbiter-ledger.ts'
import { pendingPromptMigrations } from './pending-prompts.ts'
import { providerConnectionMigrations } from './provider-connections.ts'
import { pushMigrations } from './push.ts'
import { relationshipMigrations } from './relationships.ts'
import { remoteSessionMigrations } from './remote-sessions.ts'
import { reviewItemTextMigrations } from './review-item-texts.ts'
import { reviewItemMigrations } from './review-items.ts'
import { runningProcessMigrations } from './running-processes.ts'
import { sessionCompanionMigrations } from './session-companions.ts'
import { sessionLogMigrations } from './session-log.ts'
import { sessionMetadataMigrations } from './session-metadata.ts'
import { sessionRemainsMigrations } from './session-remains.ts'
import { settingsMigrations } from './settings.ts'
import { taskFileMigrations } from './task-files.ts'
import { taskMigrations } from './tasks.ts'
import { terminalMigrations } from './terminals.ts'
import { worktreeMigrations } from './worktrees.ts'

/** All migrations in the order in which they run. A new family goes to the end. */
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
  ...worktreeMigrations,
  ...linkMigrations,
  ...taskFileMigrations,
  ...automationRunMigrations,
  ...dashboardMigrations,
  ...reviewItemMigrations,
  ...terminalMigrations,
  ...relationshipMigrations,
  ...locationMigrations,
  ...remoteSessionMigrations,
  ...draftMigrations,
  ...approvalMigrations,
  ...agentMigrations,
  ...providerConnectionMigrations,
  ...localAutomationMigrations,
  ...branchPointMigrations,
  ...pushMigrations,
  ...folderImportMigrations,
  ...begunWorkMigrations,
  ...reviewItemTextMigrations,
  ...archiveMigrations,
]

/**
 * The version of the stored data, which grows with each change of it. A build never opens data that it doesn't know.
 */
export const schemaVersion = appMigrations.length
