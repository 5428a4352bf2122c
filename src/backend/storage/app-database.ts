/**
 * A profile's durable state: one SQLite file, one connection, one flat record of synchronous operations.
 *
 * To add a table family:
 * 1. `migrations/FAMILY.ts` creates its tables (STRICT) and indexes; add it to the end of the list in
 *    `migrations/index.ts`. A migration that has landed never changes: later changes are further entries in the same
 *    file, and they touch this family's tables only. Never drop and rebuild a table that others refer to: foreign keys
 *    are on, and the drop deletes their rows.
 * 2. `tables/FAMILY.ts` exports an interface with the operations and a factory `createFAMILY(context: TableContext)`.
 *    Prepare statements in the factory, once. Name each operation so that it stands alone in the flat record.
 *    Where whole records are read and written, `tables/record-table.ts` ties their members to the columns.
 * 3. Add one line to `createTables` below.
 *
 * Writing rules:
 * - `INSERT … ON CONFLICT DO UPDATE`, never `INSERT OR REPLACE`: that deletes the old row, its dependants with it, and
 *   fires no delete trigger.
 * - Group writes with `context.transaction`. No `BEGIN` of your own, nothing asynchronous inside.
 * - Where a row's change changes what a task shows, call `context.watchTaskRows` in the factory; where it changes a
 *   catalog list, call `context.markCatalog` beside the write.
 * - Read stored JSON tolerantly: a value that cannot be read becomes null or a default, and `context.warn` hears of it.
 */
import type { CatalogChangeListener } from './catalog-changes.ts'
import { releaseFreePages } from './free-pages.ts'
import { createInboxWakeEventStore } from './inbox-wake-events.ts'
import { createOrbiterLedgerStore } from './ledger/orbiter-ledger.ts'
import { appMigrations } from './migrations/index.ts'
import { createPendingPromptStore } from './pending-prompts.ts'
import { createReportedTransaction } from './reported-transaction.ts'
import { createSessionLogStore } from './session-log/session-log.ts'
import { createSettingsStore } from './settings.ts'
import { openSqliteDatabase, type SqliteDatabase, type Transaction } from './sqlite.ts'
import { createAdapterCapabilityStore } from './tables/adapter-capabilities.ts'
import { createAgentAccountStore } from './tables/agent-accounts.ts'
import { createAgentDefaultsStore } from './tables/agent-defaults.ts'
import { createApprovalStore } from './tables/approvals.ts'
import { createAutomationRunStore } from './tables/automation-runs.ts'
import { createBegunWorkStore } from './tables/begun-work.ts'
import { createBindingStatesStore } from './tables/binding-states.ts'
import { createDashboardViewStore } from './tables/dashboard-views.ts'
import { createEditorDraftStore } from './tables/editor-drafts.ts'
import { createFamilyStore } from './tables/families.ts'
import { createFolderImportStore } from './tables/folder-imports.ts'
import { createFolderPromotionStore } from './tables/folder-promotion.ts'
import { createFsResourceStore } from './tables/fs-resources.ts'
import { createInboxItemStore } from './tables/inbox-items.ts'
import { createLaunchCatalogStore } from './tables/launch-catalogs.ts'
import { plainLinkRules, type LinkRules } from './tables/link-rules.ts'
import { createLocalAutomationStore } from './tables/local-automations.ts'
import { createLinkedIssueStore } from './tables/linked-issues.ts'
import { createLinkTable } from './tables/links.ts'
import { createMcpSendStore } from './tables/mcp-sends.ts'
import { createMcpSwitchStore } from './tables/mcp-switches.ts'
import { createMovedWorktreeStore } from './tables/moved-worktrees.ts'
import { createPendingFsRemovalStore } from './tables/pending-fs-removals.ts'
import { createTaskPlannedPlacesStore } from './tables/planned-places.ts'
import { createPrWatchStore } from './tables/pr-watches.ts'
import { createProjectStore } from './tables/projects.ts'
import { createPromptCacheObservationStore } from './tables/prompt-cache-observations.ts'
import { createProviderConnectionStore } from './tables/provider-connections.ts'
import { createPushBaselinesStore } from './tables/push-baselines.ts'
import { createRenamedBranchStore } from './tables/renamed-branches.ts'
import { createPushSubscriptionStore } from './tables/push-subscriptions.ts'
import { createQuotaHoldReads } from './tables/quota-holds.ts'
import { createRemoteSessionStore } from './tables/remote-sessions.ts'
import { createRemovedLocationStore } from './tables/removed-locations.ts'
import { createRepoStore } from './tables/repos.ts'
import { createReviewItemStore } from './tables/review-items.ts'
import { createRewoundConversationStore } from './tables/rewound-conversations.ts'
import { createRunningProcessStore } from './tables/running-processes.ts'
import { createSessionMetadataStore } from './tables/session-metadata.ts'
import { createSessionSourceExcerptStore } from './tables/session-source-excerpts.ts'
import { createSubagentRunStore } from './tables/subagent-runs.ts'
import { createTaskDraftStore } from './tables/task-drafts.ts'
import { createTaskFilesStore } from './tables/task-files.ts'
import { createTaskFsResourceStore } from './tables/task-fs-resources.ts'
import { createTaskGroupStore } from './tables/task-groups.ts'
import { createTaskLinkStore } from './tables/task-links.ts'
import { createTaskLookups } from './tables/task-lookups.ts'
import { createTaskNoticeStore } from './tables/task-notices.ts'
import { createTaskRecords } from './tables/task-records.ts'
import { createTaskSharesStore } from './tables/task-shares.ts'
import { createTaskStageStore } from './tables/task-stages.ts'
import { createTaskTextStore } from './tables/task-texts.ts'
import { createTaskWorktreesStore } from './tables/task-worktrees.ts'
import { createTasksStore } from './tables/tasks.ts'
import { createTerminalStore } from './tables/terminals.ts'
import { createTranscriptFileStore } from './tables/transcript-files.ts'
import { createTrustedFolderStore } from './tables/trusted-folders.ts'
import { createTrustedForkStore } from './tables/trusted-forks.ts'
import { createPendingWorktreeDeletionsStore } from './tables/worktree-deletions.ts'
import { createWorktreeStore } from './tables/worktrees.ts'
import type { TableContext } from './table-context.ts'
import type { HeldTaskRowChanges, TaskIdsListener } from './task-row-changes.ts'

export { acquireBackendDatabaseLock, BackendDatabaseOwnedError } from './backend-lock.ts'

function createTables(context: TableContext, linkRules: LinkRules) {
  const sessionLog = createSessionLogStore(context)
  const pendingPrompts = createPendingPromptStore(context)
  const settings = createSettingsStore(context)
  const trustedFolders = createTrustedFolderStore(context)
  const removedLocations = createRemovedLocationStore(context)
  const removals = createPendingFsRemovalStore(context)
  const links = createLinkTable(context, linkRules)
  const linkedIssues = createLinkedIssueStore(context, linkRules)
  const notices = createTaskNoticeStore(context)
  const worktrees = createTaskWorktreesStore(context)
  const records = createTaskRecords(context, links)
  return merge(
    settings,
    sessionLog,
    pendingPrompts,
    createOrbiterLedgerStore(context, { ...sessionLog, ...pendingPrompts }),
    createInboxWakeEventStore(context),
    createSessionMetadataStore(context),
    createFolderPromotionStore(context),
    createRemoteSessionStore(context),
    createPushSubscriptionStore(context),
    createApprovalStore(context),
    createTaskDraftStore(context),
    createEditorDraftStore(context),
    createTranscriptFileStore(context),
    createMcpSendStore(context),
    createMcpSwitchStore(context),
    createLaunchCatalogStore(context),
    createPromptCacheObservationStore(context),
    createAgentAccountStore(context),
    createAgentDefaultsStore(context),
    createAdapterCapabilityStore(context),
    createFsResourceStore(context, { trustedFolders, removedLocations }),
    createRepoStore(context, { settings, trustedFolders, removedLocations }),
    removedLocations,
    trustedFolders,
    createTrustedForkStore(context),
    removals,
    createProjectStore(context),
    createFamilyStore(context),
    createInboxItemStore(context),
    createQuotaHoldReads(context),
    createRewoundConversationStore(context),
    createRunningProcessStore(context),
    createSessionSourceExcerptStore(context),
    createSubagentRunStore(context),
    createTasksStore(context, { records, notices, worktrees, removals }),
    createTaskLookups(context, linkRules, records),
    notices,
    worktrees,
    createWorktreeStore(context),
    createMovedWorktreeStore(context),
    createRenamedBranchStore(context),
    createTaskPlannedPlacesStore(context),
    createPendingWorktreeDeletionsStore(context),
    createPushBaselinesStore(context),
    createTaskLinkStore(context, linkRules, { links, ...linkedIssues }),
    linkedIssues,
    createPrWatchStore(context, links),
    createTaskFilesStore(context),
    createTaskTextStore(context),
    createTaskFsResourceStore(context),
    createBindingStatesStore(context),
    createTaskSharesStore(context),
    createFolderImportStore(context),
    createTaskGroupStore(context),
    createTaskStageStore(context),
    createDashboardViewStore(context),
    createReviewItemStore(context),
    createAutomationRunStore(context),
    createLocalAutomationStore(context),
    createTerminalStore(context),
    createProviderConnectionStore(context),
    createBegunWorkStore(context),
  )
}

export type AppDatabase = AppDatabaseCore & ReturnType<typeof createTables>

export interface AppDatabaseCore {
  /**
   * Runs a synchronous function in one transaction; a nested call joins the outer one. After the commit it reports
   * changed catalog families, runs the callbacks of `afterCommit`, and reports changed tasks.
   */
  transaction: Transaction
  /** Runs `callback` once the current transaction has committed, or at once outside of one. */
  afterCommit(callback: () => void): void
  setCatalogChangeListener(listener: CatalogChangeListener | null): void
  setTaskRowChangeListener(listener: TaskIdsListener | null): void
  /** Sets the listener for tasks whose linked issues were joined because an issue had moved. */
  setMovedIssueFoldListener(listener: TaskIdsListener | null): void
  /**
   * To be called when a task's resources were announced: a joined link of the task that waits to be reported then has
   * nothing to add.
   */
  noteTaskResourcesAnnounced(taskId: string): void
  /** Holds back reports of changed tasks until `fn` is done, so that one operation gives one report. */
  deferTaskRowChanges<T>(fn: (held: HeldTaskRowChanges) => Promise<T>): Promise<T>
  /** Reports the changes that `deferTaskRowChanges` holds back. */
  flushTaskRowChanges(): void
  /** Gives some of the free space of deleted rows back to the disk; true when there is more. */
  releaseFreePages(): boolean
  isClosed(): boolean
  close(): void
}

export interface AppDatabaseOptions {
  /** Called with messages about stored values that can't be read. */
  warn?: (message: string) => void
  /** What the providers know of addresses. Without it every address is an item of its own. */
  linkRules?: LinkRules
  image?: Uint8Array
}

/** Opens the application database of a profile. The caller must hold its lock (`acquireBackendDatabaseLock`). */
export function openAppDatabase(
  path: string,
  { warn = () => {}, linkRules = plainLinkRules, image }: AppDatabaseOptions = {},
): AppDatabase {
  const database = openSqliteDatabase({ path, migrations: appMigrations, enableForeignKeyConstraints: true, image })
  try {
    return compose(database, warn, linkRules)
  } catch (err) {
    database.close()
    throw err
  }
}

function compose(database: SqliteDatabase, warn: (message: string) => void, linkRules: LinkRules): AppDatabase {
  const { db } = database
  const { transaction, catalog, taskRows } = createReportedTransaction(database, warn)
  const core: AppDatabaseCore = {
    transaction,
    afterCommit: catalog.afterCommit,
    setCatalogChangeListener: catalog.setListener,
    setTaskRowChangeListener: taskRows.setListener,
    setMovedIssueFoldListener: taskRows.setFoldListener,
    noteTaskResourcesAnnounced: taskRows.noteResourcesAnnounced,
    deferTaskRowChanges: taskRows.defer,
    flushTaskRowChanges: taskRows.flush,
    releaseFreePages: () => releaseFreePages(db),
    isClosed: () => !db.isOpen,
    close: database.close,
  }
  const context: TableContext = {
    db,
    transaction,
    afterCommit: catalog.afterCommit,
    markCatalog: catalog.mark,
    watchTaskRows: taskRows.watch,
    quietly: taskRows.quietly,
    recordFolded: taskRows.recordFolded,
    warn,
  }
  const tables = createTables(context, linkRules)
  return merge(core, tables)
}

/** The intersection of all modules: what could be passed to a function for each of them. */
type Merged<Modules extends object[]> = TakerOf<Modules[number]> extends (all: infer All) => void ? All : never
type TakerOf<Module> = Module extends unknown ? (module: Module) => void : never

/** One record of all operations. Two modules with an operation of the same name would hide one from its callers. */
function merge<Modules extends object[]>(...modules: Modules): Merged<Modules> {
  const merged: Record<string, unknown> = {}
  for (const [name, operation] of modules.flatMap((module) => Object.entries(module))) {
    if (name in merged) throw new Error(`Two table modules offer the operation ${name}`)
    merged[name] = operation
  }
  return merged as Merged<Modules>
}
