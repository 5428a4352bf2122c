import { join } from 'node:path'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** The folders for files that people hand to tasks and sessions. */
export interface AttachmentFolders {
  /** The folder for uploads that don't belong anywhere yet. */
  staging: string
  /** Answers the folder for a task and its sessions, or with null for sessions without a task. */
  ofTask: (taskId: string | null) => string
}

/** The folder for attachments of a task whose own folder could not be made. */
export const folderlessAttachments = (dataDir: string, taskId: string | null): string =>
  join(dataDir, 'attachments', taskId ?? 'without-task')

export const attachmentFolders = (dataDir: string, db: Pick<AppDatabase, 'getTaskSummary'>): AttachmentFolders => ({
  staging: join(dataDir, 'uploads'),
  ofTask(taskId) {
    const folderPath = taskId && db.getTaskSummary(taskId)?.folderPath
    return folderPath ? join(folderPath, 'attachments') : folderlessAttachments(dataDir, taskId)
  },
})
