/*
 * Describes what the task modules are handed to work with, and adds two small helpers for
 * repositories. A function takes a Pick of the members it uses, so its signature shows what it
 * depends on, and a test can pass just those. The members are shared: events, queue and database
 * have to be the same objects for all modules, or announcements and locks would miss each other.
 */
import type { KeyedQueue } from '#common/async/keyed-queue.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BranchInventoryService } from '#backend/repos/inventory/branch-inventory.ts'
import type { PullRequestFacts } from '#backend/repos/inventory/parts.ts'
import type { PlaceTrust } from '#backend/repos/provenance/provenance.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { RecordedRemovals } from '../cleanup/recorded-removals.ts'
import type { TaskContextStore } from './task-context-store.ts'

/** The parts of the back end that the task service needs. Each module picks the members that it uses. */
export interface TaskParts {
  db: AppDatabase
  git: GitService
  placeTrust: Pick<PlaceTrust, 'assertMayRun'>
  events: BackendEventEmitter
  logger: ScopedLogger
  /**
   * The base for folders that the person's own root cannot take: a task "thesis" then gets
   * orvane/tasks/thesis below it. Attachment folders are found from it too.
   */
  dataDir: string
  /**
   * May be undefined, so calls are written `track?.(...)`. A deletion then skips gathering its
   * figures as well.
   */
  track: TrackUsage | undefined
  agent: Pick<
    AgentSessionManager,
    | 'deleteSession'
    | 'findSessionRecord'
    | 'getLiveSessionsForWorktree'
    | 'listTaskSessions'
    | 'sessionsStillInWorktree'
    | 'stopTaskAgents'
    | 'terminate'
  >
  unbindExternalSessions: (taskId: string) => void
  terminals: Pick<TerminalService, 'listBusy'>
  /** Closes all terminals of a task, or only those in which nothing runs and those in `mayEnd`. */
  closeTaskTerminals: (taskId: string, options?: { mayEnd: readonly string[] }) => Promise<void>
  /**
   * A deletion stores the task's name here before the row is gone, since it could not be read
   * afterwards.
   */
  insights: Pick<InsightsService, 'deletedNames'>
  taskContext: TaskContextStore
  /**
   * Deletion hands folders over only after the task's row is deleted and its worktree clean-ups
   * have run.
   */
  recordedRemovals: RecordedRemovals
  branches: Pick<
    BranchInventoryService,
    'checkBranchLanded' | 'deleteLocalBranch' | 'deleteRemoteBranch' | 'wasTakenFromRemote'
  >
  pullRequests: PullRequestFacts
  runCreatedWorktreeCommands: (repo: RepoRecord, sourcePath: string, worktreePath: string) => Promise<void>
  /**
   * Excludes only work that goes through this same queue. A second instance would not wait for
   * this one.
   */
  repoQueue: KeyedQueue
  /** Aborted when the back end shuts down. */
  background: AbortSignal
}

/**
 * Work on one repository runs one at a time, while other repositories are not held up. The key
 * comes from `locationKey`, not from the raw path, so callers should lock through this function
 * instead of using the queue with a path. The result or failure of `work` reaches the caller.
 */
export const withRepoWorktreeLock = <T>(
  { repoQueue }: Pick<TaskParts, 'repoQueue'>,
  repoPath: string,
  work: () => Promise<T>,
): Promise<T> => repoQueue.run(locationKey(repoPath), work)

/**
 * Answers undefined for an unknown id, so the caller decides whether that is an error. Each call
 * reads the list of repositories again.
 */
export const findRepo = (db: AppDatabase, repoId: string): RepoRecord | undefined =>
  db.getRepos().find(({ id }) => id === repoId)
