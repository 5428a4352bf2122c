import { join } from 'node:path'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Where files lie that people hand to tasks and sessions. */
export interface AttachmentFolders {
  /** For what is uploaded before anybody knows where it belongs. */
  staging: string
  /** Of a task and its sessions; null: of sessions without a task. */
  ofTask: (taskId: string | null) => string
}

/** For a task whose own folder could not be made. */
export const folderlessAttachments = (dataDir: string, taskId: string | null): string =>
  join(dataDir, 'attachments', taskId ?? 'without-task')

export const attachmentFolders = (dataDir: string, db: Pick<AppDatabase, 'getTaskSummary'>): AttachmentFolders => ({
  staging: join(dataDir, 'uploads'),
  ofTask(taskId) {
    const folderPath = taskId && db.getTaskSummary(taskId)?.folderPath
    return folderPath ? join(folderPath, 'attachments') : folderlessAttachments(dataDir, taskId)
  },
})
