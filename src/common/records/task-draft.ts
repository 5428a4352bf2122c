import type { JsonRecord } from '#common/json/read.ts'

/** What somebody has begun to write to a task's agents. */
export interface TaskDraft {
  text: string
  /** The composer's own. */
  metadata: JsonRecord
  attachments: unknown[]
}

export interface TaskDraftRecord extends TaskDraft {
  taskId: string
  /** Empty for the task's own draft; others are in tabs beside it. */
  draftId: string
  /** Rises with every save; whoever writes names the one that they started from. */
  rev: number
}

export type PutTaskDraftResult =
  | { status: 'saved'; rev: number }
  | { status: 'task-gone' }
  /** Somebody else wrote meanwhile; the writer rebases on `current`. */
  | { status: 'stale'; current: TaskDraftRecord | null }

export type DeleteTaskDraftResult = { status: 'absent' | 'deleted' } | { status: 'stale'; current: TaskDraftRecord }
