/*
 * Types the requests for the life of a task: creating, launching, staging, archiving and deleting
 * it, tying worktrees, folders and sessions to it, and sorting it into groups, projects and
 * dashboard views. Most calls on one task take its id first, and those that change its own record
 * tend to answer the new TaskSummary, so pages need not read it again. Archiving, unarchiving and
 * deleting also exist for many ids at once and then answer a TaskBatchResult. Session facts are
 * described by an exported type here, whereas most other records come from the common modules.
 */
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { FsResourceRecord } from '#common/repositories/catalog.ts'
import type { ArchiveOptions, TaskBatchResult } from '#common/tasks/cleanup.ts'
import type * as Launch from '#common/tasks/launch.ts'
import type * as Organising from '#common/tasks/organising.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskContextItemPatch, TaskContextItemRecord, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { StoredTaskStage, TaskStageReport } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'

/**
 * Stands for one dashboard view in the answers that list, create, update, reorder and seed views.
 * Updating may answer undefined rather than null, unlike the lookups of tasks and sessions.
 */
type View = Organising.DashboardView
/**
 * One anchor type serves groups, views and the tasks within a view, so a change to it reaches all
 * these reorder calls. Just 'app.reorderDashboardViews' may omit it, as its list of ids can give
 * an order by itself.
 */
type Anchor = Organising.OrderAnchor
/**
 * A caller has to check `status` first, because `taskId` exists just in the known case. For
 * example, `{ status: 'known', taskId: 't1' }` can be followed to its task, while `{ status:
 * 'unknown' }` holds nothing to follow. Sessions and notes are both resolved to this shape.
 */
type TaskOfItem = { status: 'known'; taskId: string } | { status: 'unknown' }

/** What the database stores about a session, as far as pages read it. */
export interface StoredSessionFacts {
  /**
   * The same id is what 'app.getSessionMetadata' looks up and 'app.saveSessionMetadata' requires.
   */
  id: string
  adapterId: string
  /**
   * Always present, with null for a session that has no account, so test for null and not for a
   * missing member.
   */
  accountId: string | null
  /**
   * Null for a session that belongs to no task. This differs from a null answer of
   * 'app.getSessionMetadata', where there are no facts at all, so a caller looking for the task
   * has to check both.
   */
  taskId: string | null
  repoId: string
  worktreeId: string
  /**
   * 'app.getSessionsForWorktree' selects by this path, whereas 'app.listTasksForWorktree' takes
   * the worktree id. Both are strings, so the type checker won't notice when one is passed for the
   * other.
   */
  worktreePath: string
  label: string
  /**
   * Absent, not null, when there is none, unlike the account and the task. It is kept apart from
   * `label`, and 'app.saveSessionMetadata' can send either name without the other.
   */
  customLabel?: string
  /**
   * A string and not a Date, as is `lastActiveAt`, so date arithmetic needs parsing first.
   */
  createdAt: string
  lastActiveAt: string
  /**
   * Concerns the session itself; the task it belongs to is archived through calls of its own.
   */
  archived: boolean
}

/** Tasks, their places, their launch, and how they are kept in order. */
export interface TaskSignatures {
  /** The tasks that are open, and those that were archived last. */
  'app.listTasks': () => TaskSummary[]
  'app.countArchivedTasks': () => number
  /** Answers how many tasks each repository or group has, archived ones too, and the name of the oldest one. */
  'app.countTasksOf': (ids: string[]) => Record<string, { count: number; name: string }>
  'app.getTask': (id: string) => TaskSummary | null
  'app.getTaskCreatorAgent': (taskId: string) => Launch.TaskCreatorAgent | null
  'app.createTask': (
    name: string,
    prompt: string,
    projectId?: string | null,
    worktrees?: { repoId: string; worktreeId: string }[],
  ) => TaskSummary
  'app.updateTask': (id: string, updates: { name?: string; prompt?: string; projectId?: string | null }) => TaskSummary
  'app.dismissArchiveSuggestion': (id: string) => TaskSummary
  'app.setTaskStarred': (taskId: string, starred: boolean) => TaskSummary
  /** Reports that the person has seen the task, and so its notices. */
  'app.noteTaskOpened': (taskId: string) => void
  'app.archiveTask': (id: string, options?: ArchiveOptions) => TaskSummary
  'app.unarchiveTask': (id: string) => TaskSummary
  'app.deleteTask': (id: string, options?: ArchiveOptions) => void
  'app.archiveTasks': (ids: string[], options?: ArchiveOptions) => TaskBatchResult
  'app.unarchiveTasks': (ids: string[]) => TaskBatchResult
  'app.deleteTasks': (ids: string[], options?: ArchiveOptions) => TaskBatchResult
  'app.reportTaskStages': (reports: TaskStageReport[]) => void
  'app.listTaskStages': () => StoredTaskStage[]
  'app.setTaskStage': (
    taskId: string,
    stage: TaskStage | null,
    options?: { evidenceStage?: TaskStage | null; wake?: WakeCondition | null },
  ) => StoredTaskStage
  'app.getLinkedTaskHistory': (
    kind: 'issue' | 'pr' | 'url' | 'artifact',
    urls: string[],
    claims?: { url: string; syncedWith: unknown }[],
    redirects?: { providerId: string; url: string; redirectedFrom: string }[],
  ) => Record<string, TaskSummary[]>
  'app.resolveSessionTask': (sessionId: string) => TaskOfItem
  'app.resolveNoteTask': (noteId: string) => TaskOfItem
  'app.updateTaskContextItem': (taskId: string, itemId: string, patch: TaskContextItemPatch) => TaskContextItemRecord

  'app.launchTask': (input: Launch.LaunchTaskInput) => Launch.LaunchTaskResult
  'app.expandTask': (input: Launch.ExpandTaskInput) => Launch.LaunchTaskResult
  'app.retryTaskLaunch': (taskId: string, failureId: string, launchKey?: string) => Launch.RetryLaunchAnswer
  'app.getTaskStartFailures': (taskId: string) => Launch.TaskStartFailure[]
  'app.cancelTaskSignInWait': (taskId: string) => void
  'app.orvaneizeExternalSession': (input: Launch.SessionTaskInput) => Launch.SessionTaskResult
  'app.orvaneizeStoredSession': (input: Launch.ResumableSessionInput) => Launch.SessionTaskResult
  'app.orvaneizeResumableSession': (input: Launch.ResumableSessionInput) => Launch.SessionTaskResult
  /** Both answer null when there is no model. */
  'app.suggestTaskName': (id: string) => string | null
  'app.suggestBranchName': (input: Launch.BranchNameInput) => string | null
  /** Stores the key for the person's own model endpoint. Null forgets it. */
  'app.setModelKey': (key: string | null) => void
  'app.getModelStatus': () => { configured: boolean; hasKey: boolean }

  'app.addTaskWorktree': (taskId: string, repoId: string, worktreeId: string) => void
  'app.removeTaskWorktree': (taskId: string, worktreeId: string) => void
  /** Makes a worktree. When it is called again for the same session, it answers the same place. */
  'app.createTaskWorktree': (taskId: string, repoConfig: RepoConfig, sessionId?: string) => Launch.LaunchedPlace
  'app.removeTaskPlannedPlace': (taskId: string, repoId: string) => boolean
  'app.inspectTaskWorktrees': (taskId: string) => WorktreeDeletionGuard[]
  /** Answers the worktrees of each task, by task id. */
  'app.inspectTasksWorktrees': (taskIds: string[]) => Record<string, WorktreeDeletionGuard[]>
  'app.listTasksForWorktree': (worktreeId: string) => { taskId: string; taskName: string }[]
  'app.bindTaskFsResource': (taskId: string, resourceId: string) => void
  'app.unbindTaskFsResource': (taskId: string, resourceId: string, options?: { deleteOwned?: boolean }) => void
  /** Makes a bound folder that is gone from the disk again, empty. */
  'app.recreateTaskFolder': (taskId: string, resourceId: string) => FsResourceRecord
  'app.attachFolderToTask': (input: { taskId: string; cwd: string }) => {
    /**
     * The caller sends just a task id and a folder path, so this answer is where it learns the two
     * ids. They are the pair that 'app.addTaskWorktree' takes, and `worktreeId` alone is enough
     * for 'app.removeTaskWorktree'.
     */
    repoId: string
    worktreeId: string
    /**
     * Required, so the answer states false outright instead of leaving the member out.
     */
    addedRepo: boolean
  }
  'app.renameOwnedFile': (taskId: string, resourceId: string, name: string) => FsResourceRecord
  'app.listTaskResources': (taskId: string) => TaskResourceRecord[]
  /** The resources of all these tasks, in the order of the tasks. */
  'app.listTasksResources': (taskIds: string[]) => TaskResourceRecord[]

  /** Of a stored session, only the names are changed. */
  'app.saveSessionMetadata': (session: { id: string; label?: string; customLabel?: string }) => void
  'app.getSessionMetadata': (id: string) => StoredSessionFacts | null
  'app.getSessionsForWorktree': (worktreePath: string, taskId?: string | null) => StoredSessionFacts[]

  'app.listTaskGroups': () => Organising.TaskGroup[]
  'app.createTaskGroup': (input: { name: string; color?: string | null; taskIds?: string[] }) => Organising.TaskGroup
  'app.updateTaskGroup': (id: string, patch: Partial<Omit<Organising.TaskGroup, 'id'>>) => Organising.TaskGroup
  'app.deleteTaskGroup': (id: string) => void
  'app.setTaskGroup': (taskIds: string[], groupId: string | null) => void
  'app.reorderTaskGroup': (groupId: string, anchor: Anchor) => void
  'app.listProjects': () => Organising.Project[]
  'app.createProject': (name: string, repoIds: string[]) => Organising.Project
  'app.updateProject': (id: string, patch: { name?: string }) => Organising.Project
  'app.setProjectRepoMembership': (id: string, repoId: string, member: boolean) => Organising.Project
  'app.deleteProject': (id: string) => void
  'app.listDashboardViews': () => View[]
  'app.createDashboardView': (input: Organising.NewDashboardView) => View
  'app.updateDashboardView': (id: string, patch: Organising.DashboardViewPatch) => View | undefined
  'app.deleteDashboardView': (id: string) => void
  'app.reorderDashboardViews': (ids: string[], anchor?: Anchor) => View[]
  'app.ensureDashboardViews': (seeds: Organising.DashboardViewSeeds) => View[]
  'app.listDashboardViewTaskOrders': () => { viewId: string; keys: Organising.TaskOrderKeys }[]
  'app.reorderDashboardViewTask': (
    viewId: string,
    taskId: string,
    anchor: Anchor,
    adopt?: string[] | null,
    replaces?: boolean,
  ) => void
  'app.reorderDashboardViewTasks': (
    viewId: string,
    taskIds: string[],
    anchor: Anchor,
    adopt?: string[] | null,
    replaces?: boolean,
  ) => void
}
