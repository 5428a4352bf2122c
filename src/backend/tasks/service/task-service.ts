import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { ArchiveOptions, TaskBatchResult, WorktreeCleanupResult } from '#common/tasks/cleanup.ts'
import type { PreparedPlace, RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'

export interface TaskEdits {
  name?: string
  prompt?: string
  projectId?: string | null
  starred?: boolean
  archiveSuggestionDismissedAt?: string | null
}

export interface ArchiveContext {
  /** A session that goes on, such as that of the agent that asked. */
  exceptSessionId?: string
  /** A branch goes only when its work has landed. */
  deleteMergedBranchesOnly?: boolean
  /** Is called once, also when there was nothing to clean. */
  onCleanupSettled?: (result: WorktreeCleanupResult) => void
}

export interface WorktreeDetachReport {
  worktreeId: string
  repoId: string
  path: string | null
  branch: string | null
  gone: boolean
  liveSessionCount: number
  message: string
}

export interface FolderDetachReport {
  folderId: string
  name: string
  path: string
  liveSessionCount: number
}

/** The life of tasks, and what they are bound to. Provenance defaults to the user. Refusals are `CodedError`s. */
export interface TaskService {
  createTask(
    name: string,
    prompt: string,
    projectId?: string | null,
    worktrees?: readonly { repoId: string; worktreeId: string }[],
    options?: { id?: string },
  ): Promise<TaskSummary>
  updateTask(taskId: string, updates: TaskEdits, origin?: Provenance): Promise<TaskSummary>

  /** Doesn't wait for the clean-up. */
  archiveTask(taskId: string, options?: ArchiveOptions, context?: ArchiveContext): Promise<TaskSummary>
  archiveTasks(taskIds: readonly string[], options?: ArchiveOptions): Promise<TaskBatchResult>
  unarchiveTask(taskId: string): Promise<TaskSummary>
  unarchiveTasks(taskIds: readonly string[]): Promise<TaskBatchResult>
  deleteTasks(taskIds: readonly string[], options?: ArchiveOptions): Promise<TaskBatchResult>
  /** Finishes what the last back end was cleaning up when it was killed, once the agents that outlived it are found. */
  resumeCutOff(): Promise<void>
  /** Deletes the tasks whose agents were still being ended when the last back end was. */
  resumeDeletions(): Promise<void>
  /** It is deleted or archived, or on its way there. */
  hasLeft(taskId: string): boolean
  /** Archiving and deleting the task wait until the result is disposed. Nothing for a task that has left. */
  holdTask(taskId: string): Disposable | undefined
  /** An archive doesn't wait for `start`, which sees by itself that the task has left; the clean-up behind it does. */
  followSessionStart(taskId: string, start: Promise<unknown>): void

  addTaskWorktree(taskId: string, repoId: string, worktreeId: string, provenance?: Provenance): Promise<void>
  /** Prepares the place, binds it, and begins the repository's setup commands in a new worktree. */
  createTaskWorktree(taskId: string, config: RepoConfig, provenance?: Provenance): Promise<PreparedPlace>
  removeTaskWorktree(taskId: string, worktreeId: string): Promise<void>
  /** False when there is no such place. */
  removeTaskPlannedPlace(taskId: string, repoId: string): boolean
  bindTaskFsResource(taskId: string, resourceId: string, provenance?: Provenance): Promise<void>
  /** With `deleteOwned`, a copy that was saved for the task goes from the disk too. */
  unbindTaskFsResource(taskId: string, resourceId: string, options?: { deleteOwned?: boolean }): Promise<void>
  /** The sentences of the two detach methods are written for agents. */
  detachTaskWorktree(
    taskId: string,
    worktreeId: string,
    caller?: { callerSessionId?: string },
  ): Promise<WorktreeDetachReport>
  detachTaskFolder(taskId: string, folderId: string, caller?: { callerSessionId?: string }): Promise<FolderDetachReport>
  /** One at a time per task, for whoever reads which worktrees it plans and makes them. Not reentrant. */
  withPlannedPlaces<T>(taskId: string, work: () => Promise<T>): Promise<T>
  /** Makes the task's own folder where it is missing, and answers it. */
  ensureTaskFolder(taskId: string): Promise<string>

  /** With the pull requests of their branches. */
  inspectTaskWorktrees(taskId: string): Promise<WorktreeDeletionGuard[]>
  /** By task. A repository is read once for all of its worktrees. */
  inspectTasksWorktrees(taskIds: readonly string[]): Promise<Record<string, WorktreeDeletionGuard[]>>
  /** Nothing in Orvane calls it by itself: no timer removes a worktree. */
  reclaimAutomationWorktrees(
    taskId: string,
    worktreeIds: readonly string[],
    keepIfInUse: boolean,
  ): Promise<WorktreeCleanupResult>
  /** One at a time per repository, for whatever makes, moves or removes its worktrees. Not reentrant. */
  withRepoWorktreeLock<T>(repoPath: string, work: () => Promise<T>): Promise<T>
}
