import type * as Correlation from '#common/tasks/correlations.ts'
import type { LinkRefreshResult } from '#common/tasks/link-refresh.ts'
import type { NewNote, NoteHistorySummary, NoteRevision } from '#common/tasks/notes.ts'
import type {
  AttachedLink,
  LinkAttachment,
  ResourceStateChange,
  ResourceStateOutcome,
} from '#common/tasks/resource-changes.ts'
import type { TaskContextItemRecord } from '#common/tasks/task-resources.ts'

/** The links, notes and other resources of a task, and what their hosts say of the links. */
export interface TaskContentSignatures {
  'app.addTaskLink': (taskId: string, input: LinkAttachment) => AttachedLink
  'app.setAsideTaskLink': (taskId: string, input: LinkAttachment) => void
  'app.removeTaskLink': (taskId: string, bindingId: string) => void
  'app.removeTaskLinks': (taskId: string, bindingIds: string[]) => void
  /** Null removes the label. */
  'app.setTaskLinkLabel': (taskId: string, bindingId: string, label: string | null) => void
  'app.refreshTaskLinks': (
    taskId: string,
    linkKind?: 'pr' | 'issue',
    force?: boolean,
    bindingId?: string,
  ) => LinkRefreshResult
  /** Also looks for new pull requests of the task's branches. */
  'app.refreshTaskProviderData': (taskId: string) => LinkRefreshResult

  'app.setTaskResourceState': (taskId: string, ids: string[], state: ResourceStateChange) => ResourceStateOutcome
  'app.renewTaskResourceHolds': (taskId: string, ids: string[]) => ResourceStateOutcome
  'app.finalizeTaskResourceRemovals': (taskId: string, ids: string[]) => ResourceStateOutcome

  'app.getTaskContext': (taskId: string) => { items: TaskContextItemRecord[] }
  'app.addTaskContextItem': (taskId: string, input: NewNote) => TaskContextItemRecord
  'app.deleteTaskContextItem': (taskId: string, itemId: string) => void
  /** Lists the histories of all notes, also of deleted ones. */
  'app.listTaskNoteHistories': (taskId: string) => NoteHistorySummary[]
  'app.getTaskNoteHistory': (taskId: string, noteId: string) => NoteRevision[]
  'app.getTaskNoteRevision': (taskId: string, noteId: string, version: number) => NoteRevision | null
  'app.restoreTaskNoteRevision': (
    taskId: string,
    noteId: string,
    version: number,
    expectedVersion?: number,
  ) => TaskContextItemRecord

  'provider.getWorktreeCorrelationsBatch': (
    requests: Correlation.WorktreeCorrelationRequest[],
  ) => Correlation.WorktreeCorrelationAnswer[]
  'provider.getTaskLinkCorrelations': (
    requests: Correlation.TaskLinkCorrelationRequest[],
  ) => (Correlation.TaskLinkCorrelation | (Correlation.TaskLinkCorrelationRequest & { error: string }))[]
  'provider.getTaskPrLinkCheckouts': (taskId: string) => { links: Correlation.LinkCheckout[] }
  'provider.getTaskPrLinkCheckoutsBatch': (
    taskIds: string[],
  ) => ({ links: Correlation.LinkCheckout[] } | { error: string })[]
}
