import { join } from 'node:path'

/** Where files lie that people hand to tasks and sessions. */
export interface AttachmentFolders {
  /** For what is uploaded before anybody knows where it belongs. */
  staging: string
  /** Of a task and its sessions; null: of sessions without a task. */
  ofTask: (taskId: string | null) => string
}

export const attachmentFolders = (dataDir: string): AttachmentFolders => ({
  staging: join(dataDir, 'uploads'),
  ofTask: (taskId) => join(dataDir, 'attachments', taskId ?? 'without-task'),
})
