import type { FetchIntent } from '#common/git/network.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type {
  ExpandTaskInput,
  LaunchTaskInput,
  LaunchTaskResult,
  RetryLaunchAnswer,
  TaskStartFailure,
} from '#common/tasks/launch.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'

/** Options of a launch that only the back end may set. */
export interface LaunchOptions {
  /** Who adds the places and links. */
  provenance?: Provenance
  /** Who launched the task, for the usage report; `user` by default. */
  launchedBy?: string
  /** Why the first prompt exists, when no person wrote it. */
  promptOrigin?: SessionOrigin
  fetchIntent?: FetchIntent
  launchKey?: string
}

/** The outcome of starting the session of a launch. */
export type SessionStartOutcome =
  | { kind: 'started'; sessionId: string }
  /** The start has failed. With `sessionId`, the session exists and has the prompt. */
  | { kind: 'failed'; error: { code: string; message: string }; sessionId?: string }
  | { kind: 'cancelled' | 'no-agent' }

export interface Launch {
  result: LaunchTaskResult
  /** Settles with the outcome of starting the session. Never rejects. */
  session: Promise<SessionStartOutcome>
}

/** Makes a task of a prompt, with its places and a running agent. */
export interface TaskLauncher {
  /**
   * Launches a task. Settles when its places are ready, while the agent is starting. Fails when none of the places
   * could be prepared, and then leaves no new task behind.
   */
  launch(input: LaunchTaskInput, options?: LaunchOptions): Promise<Launch>
  /** Continues the launches that the last back end did not finish, once the agents that outlived it are found. */
  resumeCutOff(): Promise<void>
  /** Adds a place to a task, and starts a session in it. */
  expand(input: ExpandTaskInput, options?: LaunchOptions): Promise<Launch>
  listStartFailures(taskId: string): TaskStartFailure[]
  retry(taskId: string, failureId: string, launchKey?: string): RetryLaunchAnswer
  cancelSignInWait(taskId: string): void
  /** Removes marks of launches that are over. */
  reconcileLaunchSessions(taskId?: string): void
}
