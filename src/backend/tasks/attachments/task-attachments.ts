import { rm, stat } from 'node:fs/promises'
import { randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import type { StagedFile } from '#common/tasks/launch.ts'
import {
  copyIfMissing,
  removeStagedUpload,
  stagedUploadAt,
  storeAttachmentUpload,
  type AttachmentContent,
} from '#backend/storage/attachments/attachment-files.ts'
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
  /** Whether the path is that of an upload that belongs nowhere yet. */
  isStaged: (path: string) => boolean
  /** Gives the task a copy of a staged upload. Nothing when the upload is gone. */
  adopt: (taskId: string, file: StagedFile) => Promise<TaskAttachment | undefined>
  discardStaged: (path: string) => Promise<void>
}

export function createTaskAttachments({
  db,
  folders,
}: {
  db: AppDatabase
  folders: AttachmentFolders
}): TaskAttachments {
  function folderOf(taskId: string): string {
    if (db.getTaskName(taskId) !== undefined) return folders.ofTask(taskId)
    throw new CodedError('task_not_found', `No task: ${taskId}`, { kind: 'not-found' })
  }

  async function record(taskId: string, file: StagedFile, sizeBytes: number): Promise<TaskAttachment> {
    const { name, mimeType, path, description = null } = file
    try {
      const resourceId = db.transaction(() => {
        const facts = { kind: 'file', path, name, mimeType, sizeBytes, description, ownerTaskId: taskId } as const
        const { id } = db.addFsResource(facts)
        db.bindTaskFsResource(taskId, id)
        return id
      })
      return { name, mimeType, path, resourceId }
    } catch (err) {
      // The task was deleted meanwhile, and nobody would ever find the file.
      await rm(dirname(path), { recursive: true, force: true })
      throw err
    }
  }

  return {
    async store(taskId, { name, mimeType, source, description }) {
      const stored = await storeAttachmentUpload(folderOf(taskId), name, mimeType, source, maxAttachmentBytes)
      return record(taskId, { name, mimeType, description, path: stored.path }, stored.sizeBytes)
    },
    isStaged: (path) => stagedUploadAt(folders.staging, path) !== null,
    async adopt(taskId, file) {
      // The same place each time: a launch that was cut off adopts its uploads once more.
      const { folderName = '' } = stagedUploadAt(folders.staging, file.path) ?? {}
      const folder = z.uuid().safeParse(folderName).data ?? randomUUID()
      const path = join(folderOf(taskId), folder, basename(file.path))
      if (await copyIfMissing(file.path, path)) return record(taskId, { ...file, path }, (await stat(path)).size)
      await rm(dirname(path), { recursive: true, force: true })
      return undefined
    },
    discardStaged: (path) => removeStagedUpload(folders.staging, path),
  }
}
