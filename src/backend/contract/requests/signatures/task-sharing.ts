/*
 * Types the requests that make, preview, import, revoke and list shares of a task; previewing and
 * revoking take a share reference, whereas the options are asked for by task id.
 */
import type { TaskShareReference } from '#common/sharing/share-link.ts'
import type * as Share from '#common/sharing/task-share.ts'

export interface TaskSharingSignatures {
  'app.getTaskShareOptions': (taskId: string) => Share.TaskShareOptions
  'app.createTaskShare': (request: Share.CreateTaskShareRequest) => Share.CreatedTaskShare
  'app.previewTaskShare': (reference: TaskShareReference) => Share.TaskSharePreview
  'app.importTaskShare': (request: Share.ImportTaskShareRequest) => Share.ImportedTaskShare
  'app.revokeTaskShare': (reference: TaskShareReference) => void
  'app.listTaskShares': () => Share.TaskShareEntry[]
}
