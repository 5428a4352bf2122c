import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { CodedError } from '#common/server/coded-error.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { storeAttachmentUpload, type AttachmentContent } from '#backend/storage/attachments/attachment-files.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AttachmentFolders } from './attachment-folders.ts'

export interface AttachmentSource {
  name: string
  mimeType: string
  source: AttachmentContent
  description?: string
}

export interface TaskAttachment extends PromptAttachment {
  /** Names the file among those of the task. */
  resourceId: string
}

/** Copies of files that belong to a task alone: they go when it goes. */
export interface TaskAttachments {
  store: (taskId: string, file: AttachmentSource) => Promise<TaskAttachment>
}

export function createTaskAttachments({
  db,
  folders,
}: {
  db: AppDatabase
  folders: AttachmentFolders
}): TaskAttachments {
  return {
    async store(taskId, { name, mimeType, source, description }) {
      if (db.getTaskName(taskId) === undefined) {
        throw new CodedError('task_not_found', `No task: ${taskId}`, { kind: 'not-found' })
      }
      const folder = folders.ofTask(taskId)
      const { path, sizeBytes } = await storeAttachmentUpload(folder, name, mimeType, source, maxAttachmentBytes)
      try {
        const resourceId = db.transaction(() => {
          const facts = { kind: 'file', path, name, mimeType, sizeBytes, ownerTaskId: taskId } as const
          const { id } = db.addFsResource({ ...facts, description: description ?? null })
          db.bindTaskFsResource(taskId, id)
          return id
        })
        return { name, mimeType, path, resourceId }
      } catch (err) {
        // The task was deleted meanwhile, and nobody would ever find the file.
        await rm(dirname(path), { recursive: true, force: true })
        throw err
      }
    },
  }
}
