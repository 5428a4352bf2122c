import { lstat, mkdir, rm, stat } from 'node:fs/promises'
import { createHash, randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import type { StagedFile } from '#common/tasks/launch.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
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
  description?: string | undefined
  /** The id of the upload. When it was stored before under the same id, the task has the file already. */
  uploadId?: string | undefined
}

export interface TaskAttachment extends PromptAttachment {
  /** The id of the file among the task's resources. */
  resourceId: string
}

/** Copies of files that belong to a single task. They are deleted with it. */
export interface TaskAttachments {
  store: (taskId: string, file: AttachmentSource) => Promise<TaskAttachment>
  /** Whether the path is that of an upload that belongs nowhere yet. */
  isStaged: (path: string) => boolean
  /** Gives the task a copy of a staged upload. Undefined when the upload is gone. */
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
    async store(taskId, { name, mimeType, source, description, uploadId }) {
      const root = folderOf(taskId)
      const stored = await storeAttachmentUpload(root, name, mimeType, source, maxAttachmentBytes)
      const path =
        uploadId === undefined ? stored.path : await keepOnce(stored.path, join(root, folderNameOf(uploadId)))
      return record(taskId, { name, mimeType, description, path }, stored.sizeBytes)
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

/** The name of an upload's folder. It has the form of all upload folders, whatever the page calls its upload. */
const folderNameOf = (uploadId: string) =>
  createHash('sha256')
    .update(uploadId)
    .digest('hex')
    .replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')

/**
 * Copies a file into a folder unless it is there. Copies appear only when they are complete, so several attempts at
 * once do no harm.
 */
async function keepOnce(path: string, folder: string): Promise<string> {
  const kept = join(folder, basename(path))
  try {
    if (await lstat(kept).catch(() => null)) return kept
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await renameWhenFree(path, kept)
    return kept
  } finally {
    await rm(dirname(path), { recursive: true, force: true })
  }
}
