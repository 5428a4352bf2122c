import type { JsonRecord } from '#common/json/read.ts'
import type { MovedTo } from './link-facts.ts'

/**
 * What a task holds of a note, file, folder or link: `archived` is set aside, `removing` is held until its removal has
 * been carried out.
 */
export type BindingState = 'live' | 'archived' | 'removing'

/** One thing that a task is bound to. */
export type TaskResourceRecord = WorktreeResource | FolderResource | FileResource | LinkResource | NoteResource

interface BoundResource {
  /**
   * The task's id, a colon and the id of the worktree, folder or file. For a link it is the binding's id, for a note
   * the note's.
   */
  id: string
  taskId: string
  addedAt: string
  bindingState: BindingState
  bindingStateAt: string | null
}

export interface WorktreeResource extends BoundResource {
  kind: 'worktree'
  worktreeId: string
  repo: { id: string; name: string }
  path: string | null
  isMain: boolean
  branch: string | null
  base: string | null
  /** Absent when git would have to be asked. */
  mergeTarget?: string | null
  goneAt: string | null
  reclaimedAt: string | null
}

export interface FolderResource extends BoundResource {
  kind: 'folder'
  resourceId: string
  path: string
  name: string
  description: string | null
  onDisk: boolean
}

export interface FileResource extends BoundResource {
  kind: 'file'
  resourceId: string
  path: string
  name: string
  description: string | null
  /** A copy that was saved for a task. */
  owned: boolean
  mimeType: string | null
  sizeBytes: number | null
  onDisk: boolean
}

export interface LinkResource extends BoundResource {
  kind: 'link'
  url: string
  linkKind: 'issue' | 'pr' | 'url' | 'artifact'
  githubIssueNodeId?: string
  movedTo?: MovedTo
  scope: { repoId: string } | null
  provider: string | null
  identifier: string | null
  headBranch: string | null
  title: string | null
  label: string | null
  status: string | null
  providerState?: JsonRecord
  draft: boolean | null
  merged: boolean | null
  syncedAt: string | null
  /** The link is scoped to a repository in which the task has no worktree. */
  scopeUnbound: boolean
  sessionId?: string
}

export interface NoteResource extends BoundResource {
  kind: 'note'
  title: string | null
  /** `prompt` repeats the task's prompt, `launch` was added when it was launched. */
  origin: string
  version: number
  updatedAt: string
  addedBy: string
  sessionId: string | null
}

/** A note or a stored file of a task's context. */
export type TaskContextItemRecord = {
  id: string
  version: number
  title: string | null
  createdAt: string
  updatedAt: string
  origin: string
  bindingState: BindingState
} & (
  | { type: 'markdown'; content: string }
  | { type: 'image' | 'pdf' | 'file'; filename: string; mimeType: string; sizeBytes: number; storageKey: string }
)

export interface TaskContextItemPatch {
  title?: string | null
  content?: string
  /** The version that the edit was made from. */
  expectedVersion?: number
}
