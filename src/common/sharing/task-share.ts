import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ShareAccess, TaskShareReference } from './share-link.ts'

export const maxShareFileBytes = 10_485_760
export const maxSharePatchBytes = 104_857_600

/** What a share of a task always holds, and what the person can add. */
export interface TaskShareOptions {
  name: string
  noteCount: number
  linkCount: number
  repositories: string[]
  files: { id: string; name: string; sizeBytes: number | null }[]
  sessions: { id: string; label: string; adapterId: string; adapterName: string }[]
}

export interface CreateTaskShareRequest {
  taskId: string
  organizationId: string | null
  access: ShareAccess
  fileIds: string[]
  sessionIds: string[]
}

export interface CreatedTaskShare {
  reference: TaskShareReference
  url: string
  snapshot: Record<'notes' | 'links' | 'repositories' | 'files' | 'sessions' | 'bytes', number>
}

export interface TaskShareEntry {
  taskId: string
  /** The last one that was known, when the task is gone. */
  taskName: string
  taskDeleted: boolean
  reference: TaskShareReference
  url: string
  createdAt: string
}

export interface SharedRepository {
  /** Names it within its snapshot. */
  key: string
  name: string
  /** A web address; null without a usable remote. */
  remoteUrl: string | null
  branch: string | null
}

export interface TaskSharePreview {
  reference: TaskShareReference
  capturedAt: string
  name: string
  prompt: string
  notes: { title: string | null; content: string }[]
  links: { url: string; title: string | null }[]
  repositories: SharedRepository[]
  files: { name: string; mimeType: string; sizeBytes: number }[]
  conversations: { label: string; content: string }[]
}

export interface ImportTaskShareRequest {
  reference: TaskShareReference
  repoMappings: { key: string; repoId: string }[]
}

export interface ImportedTaskShare {
  task: TaskSummary
  alreadyImported: boolean
}

export type TaskShareImportProgress = { draftId: string } & (
  | { step: 'download' | 'task' | 'files' }
  | { step: 'branch'; repo: string; branch: string }
)
