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
  /** A session that continues, such as that of the agent that asked. */
  exceptSessionId?: string
  /** Whether a branch is deleted only when its work has been merged. */
  deleteMergedBranchesOnly?: boolean
  /** Called once when the clean-up has ended, also when there was nothing to clean. */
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

/**
 * Creates, changes, archives and deletes tasks, and manages their places. The provenance of a change is the person by
 * default. Refusals are `CodedError`s.
 */
export interface TaskService {
  createTask(
    name: string,
    prompt: string,
    projectId?: string | null,
    worktrees?: readonly { repoId: string; worktreeId: string }[],
    options?: { id?: string },
  ): Promise<TaskSummary>
  updateTask(taskId: string, updates: TaskEdits, origin?: Provenance): Promise<TaskSummary>

  /** Archives a task. Doesn't wait for the clean-up. */
  archiveTask(taskId: string, options?: ArchiveOptions, context?: ArchiveContext): Promise<TaskSummary>
  archiveTasks(taskIds: readonly string[], options?: ArchiveOptions): Promise<TaskBatchResult>
  unarchiveTask(taskId: string): Promise<TaskSummary>
  unarchiveTasks(taskIds: readonly string[]): Promise<TaskBatchResult>
  deleteTasks(taskIds: readonly string[], options?: ArchiveOptions): Promise<TaskBatchResult>
  /** Finishes the clean-ups that the last back end did not, once the agents that outlived it are found. */
  resumeCutOff(): Promise<void>
  /** Finishes the deletions that the last back end had begun. */
  resumeDeletions(): Promise<void>
  /** Whether the task is deleted or archived, or is just being so. */
  hasLeft(taskId: string): boolean
  /**
   * Makes archiving and deleting the task wait until the result is disposed. Undefined for a task that was archived or
   * deleted.
   */
  holdTask(taskId: string): Disposable | undefined
  /**
   * Follows the start of a session. Archiving the task doesn't wait for `start`, which notices that by itself; the
   * clean-up afterwards does.
   */
  followSessionStart(taskId: string, start: Promise<unknown>): void

  addTaskWorktree(taskId: string, repoId: string, worktreeId: string, provenance?: Provenance): Promise<void>
  /** Prepares a place, adds it to the task, and begins the repository's setup commands in a new worktree. */
  createTaskWorktree(taskId: string, config: RepoConfig, provenance?: Provenance): Promise<PreparedPlace>
  removeTaskWorktree(taskId: string, worktreeId: string): Promise<void>
  /** Removes a planned place. False when there is none. */
  removeTaskPlannedPlace(taskId: string, repoId: string): boolean
  bindTaskFsResource(taskId: string, resourceId: string, provenance?: Provenance): Promise<void>
  /**
   * Removes a file or folder from the task. With `deleteOwned`, a copy that was saved for the task is also deleted from
   * the disk.
   */
  unbindTaskFsResource(taskId: string, resourceId: string, options?: { deleteOwned?: boolean }): Promise<void>
  /** Takes a worktree from a task. The messages of this and the next method are written for agents. */
  detachTaskWorktree(
    taskId: string,
    worktreeId: string,
    caller?: { callerSessionId?: string },
  ): Promise<WorktreeDetachReport>
  detachTaskFolder(taskId: string, folderId: string, caller?: { callerSessionId?: string }): Promise<FolderDetachReport>
  /**
   * Runs work that reads and creates the planned worktrees of a task, one at a time for each task. Such work must not
   * call this again.
   */
  withPlannedPlaces<T>(taskId: string, work: () => Promise<T>): Promise<T>
  /** Creates the task's own folder if it is missing, and answers its path. */
  ensureTaskFolder(taskId: string): Promise<string>

  /** What deleting the task's worktrees would lose. The pull requests of their branches are considered. */
  inspectTaskWorktrees(taskId: string): Promise<WorktreeDeletionGuard[]>
  /** `inspectTaskWorktrees` for several tasks, by task id. A repository is read once for all of its worktrees. */
  inspectTasksWorktrees(taskIds: readonly string[]): Promise<Record<string, WorktreeDeletionGuard[]>>
  /**
   * Deletes worktrees of finished automation runs to free space. Orvane never calls this by itself: no timer removes a
   * worktree.
   * @uncalled
   */
  reclaimAutomationWorktrees(
    taskId: string,
    worktreeIds: readonly string[],
    keepIfInUse: boolean,
  ): Promise<WorktreeCleanupResult>
  /**
   * Runs work that creates, moves or removes worktrees, one at a time for each repository. Such work must not call this
   * again.
   */
  withRepoWorktreeLock<T>(repoPath: string, work: () => Promise<T>): Promise<T>
}
