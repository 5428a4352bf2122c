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

/** What only the back end may say of a launch. */
export interface LaunchOptions {
  /** Who adds the places and links. */
  provenance?: Provenance
  /** For the usage report; `user` without one. */
  launchedBy?: string
  /** Why the first prompt exists, when no person wrote it. */
  promptOrigin?: SessionOrigin
  fetchIntent?: FetchIntent
  launchKey?: string
}

/** What became of a launch's session. */
export type SessionStartOutcome =
  | { kind: 'started'; sessionId: string }
  /** With `sessionId`, the session exists and holds the prompt. */
  | { kind: 'failed'; error: { code: string; message: string }; sessionId?: string }
  | { kind: 'cancelled' | 'no-agent' }

export interface Launch {
  result: LaunchTaskResult
  /** Never rejects. */
  session: Promise<SessionStartOutcome>
}

/** Turns a prompt into a task with its places and a running agent. */
export interface TaskLauncher {
  /**
   * Settles when the places are ready, while the agent starts. Fails, and leaves no new task behind, when none of the
   * places could be prepared.
   */
  launch(input: LaunchTaskInput, options?: LaunchOptions): Promise<Launch>
  /** Goes on with what the last back end was launching when it was killed, once the agents that outlived it are found. */
  resumeCutOff(): Promise<void>
  /** Adds a place to a task, and a session in it. */
  expand(input: ExpandTaskInput, options?: LaunchOptions): Promise<Launch>
  listStartFailures(taskId: string): TaskStartFailure[]
  retry(taskId: string, failureId: string, launchKey?: string): RetryLaunchAnswer
  cancelSignInWait(taskId: string): void
  /** Clears the launch marks that have outlived their launch. */
  reconcileLaunchSessions(taskId?: string): void
}
