import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { TaskStage } from '#common/records/task-stage.ts'

/**
 * What a person is shown of an action that waits for approval. The tool that asks fills it in, and pages tell it in the
 * person's language. A member that says nothing may be absent.
 */
export type ApprovalFacts =
  | GitApprovalFacts
  | TaskUpdateFacts
  | TaskFamilyFacts
  | TaskArchiveFacts
  | SessionStartFacts
  | SettingChangeFacts
  | TerminalCommandFacts
  | NamedActionFacts
  | SessionRenameFacts
  | TaskResourceArchiveFacts

/** Bringing a branch up to date, and making commits out of changes. */
export interface GitApprovalFacts {
  kind:
    | 'sync-operation'
    | 'sync-apply'
    | 'sync-abort'
    | 'sync-rollback'
    | 'compose'
    | 'compose-apply'
    | 'compose-split'
    | 'compose-undo'
  /** Repository and branch, or the folder's name. */
  placeName: string
  branch?: string | null
  syncType?: 'merge' | 'rebase'
  onto?: string
  autoApply?: boolean
  pushAfterUpdate?: boolean
  workingDirectory?: boolean
  inPlace?: boolean
  /** One branch name, or several between commas. */
  newBranch?: string
  /** The original branch goes once the new one is made from it. */
  replacesOriginal?: boolean
  baseBranch?: string
  /** Goes ahead even when the change was reported as unsafe. */
  force?: boolean
  risk?: SyncRisk
}

export interface SyncRisk {
  reason?: 'clean' | 'dropped-commits' | 'merge-commits' | 'prepared-only' | 'deletes-undo' | 'ai-resolved'
  droppedCommits?: number
  mergeCommits?: number
  conflictedFiles?: number
}

export interface TaskUpdateFacts {
  kind: 'task-update'
  taskName: string
  /** `automatic` hands the stage back to git and pull requests. */
  stage?: TaskStage | 'automatic'
  hold?: boolean
  until?: HoldCondition
  later?: boolean
  name?: string
  group?: { name: string; create?: boolean }
  ungroup?: boolean
  stopsAgents?: readonly { name: string }[]
  unarchive?: boolean
  /** The task has nothing to do with the agent that asks. */
  outsideFamily?: boolean
}

/** What ends a task's hold. */
export type HoldCondition =
  /** `pr` is a pull request's address, or `any`. */
  | { on: 'ci' | 'review' | 'pr-closed'; pr: string }
  | { on: 'task-done'; task: string }
  /** An ISO time. */
  | { on: 'time'; at: string }

export interface TaskFamilyFacts {
  kind: 'task-family'
  taskName: string
  adopterName: string
  adopterKind: 'task' | 'session'
  /** True to adopt the task, false to drop it. */
  family: boolean
  /** Whom else the adopter gains or loses with the task. */
  adopterSide: NameList
  targetSide: NameList
  staysInFamily?: boolean
}

export interface NameList {
  names: readonly string[]
  /** How many there are that are not named. */
  more: number
}

export interface TaskArchiveFacts {
  kind: 'task-archive'
  taskName: string
  /** The task's worktrees are deleted too. */
  cleanup?: boolean
  worktrees?: readonly { name: string; loss: WorktreeLoss }[]
  stopsSessions?: readonly { name: string }[]
  outsideFamily?: boolean
}

/** Work that goes with a worktree; null for a number that could not be found out. */
export interface WorktreeLoss {
  uncommittedFiles?: number | null
  unmergedCommits?: number | null
  /** How many commits are on no branch at all. */
  unreachableCommits?: number | null
}

export interface SessionStartFacts {
  kind: 'session-start-mode'
  agentName: string
  taskName: string
  /** Null: the mode of the session that starts it. */
  mode: PermissionLevel | null
  modeName?: string
  /** Nobody knows what the agent may do in its default mode. */
  defaultMode?: boolean
  /** The mode of the session that starts it, where the new one may do more; else null. */
  starterMode: PermissionLevel | null
  outsideFamily?: boolean
  accountName?: string
  newPlace?: { repoName: string; branchName?: string }
  /** The agent can change files even in its plan mode. */
  writesInPlan?: boolean
  /** What the agent is told to do, word for word. Older requests lack it. */
  prompt?: string
}

export interface SettingChangeFacts {
  kind: 'setting-change'
  /** The setting's id in the catalogue of settings; absent when the prompt of an action changes. */
  settingId?: string
  actionName?: string
  /**
   * The new value as the agent wrote it: `on`, `off`, `empty`, `default`, or the value itself; for an action, its new
   * prompt.
   */
  value: string
}

export interface TerminalCommandFacts {
  kind: 'terminal-command'
  command: string
  placeName?: string
  /** `asks`: the command is set to ask each time. */
  reason?: 'asks' | (string & {})
}

export interface SessionRenameFacts {
  kind: 'session-rename'
  sessionId: string
  sessionName: string
  newName: string
  taskName?: string
}

export interface TaskResourceArchiveFacts {
  kind: 'task-resource-archive'
  taskId: string
  taskName: string
  restore: boolean
  count: number
}

/** Everything else is done to one thing that has a name. */
export interface NamedActionFacts {
  kind:
    | 'session-send-prompt'
    | 'session-send-inbox'
    | 'session-archive'
    | 'task-file-detach'
    | 'task-note-restore'
    | 'terminal-stop'
    | 'worktree-delete'
    | 'github-issue-delete'
    | 'browser-evaluate'
  /** The session, file, note, terminal, worktree, issue or page. */
  name: string
  /** What is sent or run, word for word. */
  text?: string
  /** A prompt that stops the session's running turn. */
  interrupt?: boolean
}
