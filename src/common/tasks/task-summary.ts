import type { JsonRecord } from '#common/json/read.ts'
import type { ChecksState, FailedCheck, Mergeability, MergeQueueState, MovedTo, SyncReference } from './link-facts.ts'
import type { BindingState } from './task-resources.ts'
import type { TaskHold } from './wake.ts'

/** The one shape in which a task leaves the back end. What is optional is absent, never false, null or empty. */
export interface TaskSummary {
  id: string
  name: string
  createdAt: string
  updatedAt: string
  status: 'active' | 'on-hold' | 'archived'
  /** Null unless the task is set aside. */
  hold: TaskHold | null
  projectId: string | null
  /** An order key. */
  manualOrder?: string
  groupId?: string
  /** The first prompt; it may be empty. */
  prompt: string
  worktreeEntries: TaskWorktreeEntry[]
  issueLinks: TaskIssueLink[]
  prLinks: TaskPrLink[]
  /** The folders and files that are bound to it. */
  fsResourceIds: string[]
  relations?: TaskRelation[]
  /** The task's own folder, which holds its notes and saved copies. */
  folderPath: string | null
  archiveSuggestionDismissedAt?: string
  archivedAt?: string
  /** A launch is starting its first session. */
  hasLaunchSession?: true
  starred?: true
  /** No agent session was ever started for it. */
  notStarted?: true
  plannedPlaces?: PlannedPlaceSummary[]
  ciFailing?: true
  notices?: TaskNotice[]
}

export interface TaskIssueLink {
  providerId: string
  url: string
  /** Empty when unknown. */
  identifier: string
  projectName: string | null
  title: string | null
  state: string | null
  githubIssueNodeId?: string
  providerState?: JsonRecord
  syncedWith?: SyncReference[]
  movedTo?: MovedTo
  bindingState: BindingState
}

/** A linked pull request with its whole snapshot; null where nothing is known. */
export interface TaskPrLink {
  providerId: string
  url: string
  identifier: string | null
  /** The repository in whose worktree it was found. */
  repoId: string | null
  title: string | null
  state: string | null
  draft: boolean | null
  merged: boolean | null
  authoredByMe: boolean | null
  headBranch: string | null
  headSha: string | null
  headIsFork: boolean | null
  headRepo: JsonRecord | null
  closedAt: string | null
  checks: ChecksState | null
  checksHeadSha: string | null
  failedChecks: FailedCheck[]
  changesRequestedBy: string[]
  reviewsBy: string[] | null
  mergeQueue: MergeQueueState | null
  mergeability: Mergeability | null
  syncedAt: string | null
  bindingState: BindingState
}

/** A worktree that is made when a session is started for it. */
export interface PlannedPlaceSummary {
  repoId: string
  branchName?: string
  baseBranch?: string
  upstreamRemote?: string
  /** Why the last attempt to make it failed. */
  error?: string
}

/** A binding as the task's record shows it. */
export interface TaskWorktreeEntry {
  taskId: string
  repoId: string
  worktreeId: string
  branch: string | null
  addedAt: string
  /** Null while the worktree exists. */
  goneAt: string | null
}

/** A link to another task, as this one sees it. */
export interface TaskRelation {
  relation: 'parent-of' | 'subtask-of' | 'followed-up-by' | 'follow-up-of' | 'related-to'
  taskId: string
  reason: string | null
  /** The one of the two that created the other. */
  creatorId: string | null
}

/** Something about a link of a task that the user has not dealt with, such as `changes-requested`. */
export interface TaskNotice {
  kind: string
  linkUrl: string
  createdAt: string
  detail: string | null
}
