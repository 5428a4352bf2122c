import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ResumeSource } from '#common/session/record.ts'
import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { PreparedPlace, RepoConfig } from './repo-config.ts'
import type { TaskSummary } from './task-summary.ts'

/** An issue, pull request or other address that a task is launched with. */
export interface LaunchLink {
  url: string
  kind?: 'issue' | 'pr' | 'url' | 'artifact'
  providerId?: string | null
  identifier?: string | null
  title?: string | null
}

export interface StagedFile extends PromptAttachment {
  description?: string
}

/** Where a launch was asked for. The surface `automation-run` means that nobody attends. */
export interface StartedFrom {
  surface: string
  startedIn?: string
  segment?: string | null
}

/** The agent of a session that a launch starts, and what it is told first. */
export interface LaunchAgent {
  /** The agent to start. Without one, only the places are prepared. */
  adapterId?: string
  accountId?: string | null
  overrides?: LaunchOverrides
  preset?: SessionPreset
  strategy?: SessionStrategy
  prompt?: string
  attachments?: PromptAttachment[]
  startedFrom?: StartedFrom
}

export interface LaunchTaskInput extends LaunchAgent {
  /** The task to launch into; an id that doesn't exist yet becomes the new task's. */
  taskId?: string
  /** The session works in the first that could be prepared, and may use the others. */
  repos: RepoConfig[]
  /** `issue` or `pull_request`, when the launch starts from one. */
  trigger?: string
  /** The person's part in a pull request: `author` or `reviewer`. */
  mode?: string
  issueLink?: LaunchLink
  links?: LaunchLink[]
  fileResourceIds?: string[]
  /** Uploads that become files of the task without going with the prompt. */
  stagedFiles?: StagedFile[]
  /** What the composer held, for a task that starts no agent yet. */
  draftPrompt?: string
  draftAttachments?: PromptAttachment[]
  taskName?: string
  taskNameContext?: { source?: string; text?: string; resourceLabels?: string[] }
  projectId?: string | null
  /** `task-folder`: the session works in the task's own folder, whatever its places. */
  homeMode?: string
  /** The session that the task is derived from. */
  source?: { sessionId: string }
  connectionTransport?: unknown
}

export type ExpandTaskInput = Omit<LaunchAgent, 'strategy'> & { taskId: string; repoConfig: RepoConfig }

export type LaunchedPlace = Omit<PreparedPlace, 'newWorktreeSetup'> & { repoId: string }

/** A place that could not be prepared. */
export interface PlaceError {
  /** The id of a repository or a folder. */
  repoId: string
  error: string
  code?: string
  data?: unknown
}

/** The answer to a launch. It comes when the places are ready; the agent is still starting then. */
export interface LaunchTaskResult {
  task: TaskSummary
  worktrees: LaunchedPlace[]
  errors: PlaceError[]
  /** Milliseconds by step. */
  timings: Record<string, number>
  /** Names of uploads that were gone. */
  stagedMissing?: string[]
  /** The id that the session gets; absent when no agent is started. */
  sessionId?: string
}

/** `preparing` opens a launch; `started`, `prepared` (no agent was asked for), `failed` and `cancelled` close it. */
export interface TaskLaunchPhaseEvent {
  taskId: string
  phase: 'preparing' | 'starting' | 'awaiting-sign-in' | 'started' | 'prepared' | 'failed' | 'cancelled'
  launchKey: string
  sessionId?: string
}

/** A start that left no session behind, and can be tried again. */
export interface TaskStartFailure {
  failureId: string
  taskId: string
  adapterId: string
  accountId: string | null
  worktreeId: string
  error: { code: string; message: string; data?: unknown }
  failedAt: string
  retrying: boolean
}

/**
 * An agent could not be started. With the code `auth_failed` and `awaitingSignIn`, the launch goes on once the agent is
 * signed in.
 */
export type TaskSpawnFailedEvent = Pick<TaskStartFailure, 'taskId' | 'adapterId' | 'accountId' | 'worktreeId'> & {
  error: { code: string; message: string; data?: unknown }
  awaitingSignIn: boolean
}

export interface RetryLaunchAnswer {
  outcome: 'started' | 'gone' | 'retrying'
}

/** Makes a task of a conversation that an agent program has stored. */
export interface ResumableSessionInput {
  adapterId: string
  /** The agent's own id of the conversation. */
  sessionId: string
  cwd: string
  accountId?: string | null
  conversationScope?: string
  resumeSource?: ResumeSource
  title?: string
  projectId?: string | null
}

/** Makes a task of a session that has none. */
export interface SessionTaskInput {
  sessionId: string
  name?: string
  projectId?: string | null
}

export interface SessionTaskResult {
  task: TaskSummary
  sessionId: string
  /** What had to be added to the catalog for it. */
  addedRepo?: { id: string; name: string; kind: 'repo' | 'folder' }
}

export interface BranchNameInput {
  prompt: string
  taskId?: string
  repoId?: string
  /** The number or key of the issue or pull request that the work is for. */
  identifier?: string
}

/** The agent of the session that created a task. */
export interface TaskCreatorAgent {
  adapterId: string
  accountId: string | null
  modelId: string | null
  modeId: string | null
  configOverrides: Record<string, string | boolean>
  launchConfigOverrides: Record<string, string | boolean>
}
