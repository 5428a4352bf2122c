/*
 * Stores files that people hand over, either as bytes or as a path on this machine. Both ways
 * check their input and end in `storeAttachment`, which picks the place by `target.kind`. A
 * session that belongs to a task is treated like the task, so its files become resources of the
 * task and are announced. Failures are thrown as coded errors before anything is stored where the
 * input alone shows them.
 */
import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { Readable } from 'node:stream'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isRecord } from '#common/json/read.ts'
import { isAttachmentUpload, type AttachmentUpload } from '#common/records/attachment-upload.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import {
  sessionAttachmentFolder,
  storeAttachmentUpload,
  type AttachmentContent,
} from '#backend/storage/attachments/attachment-files.ts'
import { AttachmentMissingError, AttachmentTooLargeError } from '#backend/storage/attachments/attachment-records.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

type AttachmentServices = Pick<BackendServices, 'attachmentFolders' | 'db' | 'events' | 'taskAttachments' | 'terminal'>

/** Requests about files that people hand to tasks, sessions and terminals. */
export const createAttachmentHandlers = (services: AttachmentServices) =>
  ({
    uploadAttachment(input) {
      const content = isRecord(input) ? readContent(input.bytes) : undefined
      // An upload of zero bytes passes, because an empty `Uint8Array` is still an object; only
      // content of an unknown type is missing here.
      if (!isAttachmentUpload(input) || !content) throw invalidRequest('An upload names its file and where it belongs')
      return storeAttachment(services, input, content)
    },
    async uploadAttachmentFromPath(input) {
      if (!isAttachmentUpload(input) || typeof input.path !== 'string') {
        throw invalidRequest('An upload names its file and where it belongs')
      }
      const { name, path } = input
      if (!isAbsolute(path)) throw new AttachmentMissingError(name, `path must be absolute: ${path}`)
      // Follows symbolic links, so a link to a regular file is accepted. Whatever makes `stat`
      // fail is reported as a file that doesn't exist.
      const file = await stat(path).catch(() => null)
      if (!file) throw new AttachmentMissingError(name, `does not exist: ${path}`)
      if (!file.isFile()) throw new AttachmentMissingError(name, `is not a regular file: ${path}`)
      // Checked before the file is opened, so nothing of a large file is copied. A file of exactly
      // the maximum size passes.
      if (file.size > maxAttachmentBytes) throw new AttachmentTooLargeError(maxAttachmentBytes, name, file.size)
      // Closed on leaving the function, also when storing fails.
      await using opened = await openOutsideFile(path)
      // The `await` is needed: without it the function would be left at once and the file closed
      // while it is still being read. `autoClose: false` leaves the closing to `opened` alone.
      return await storeAttachment(services, input, opened.createReadStream({ autoClose: false }))
    },
  }) satisfies HandlerSet<'agent'>

async function storeAttachment(
  { attachmentFolders, db, events, taskAttachments, terminal }: AttachmentServices,
  { target, name, mimeType, description, uploadId }: AttachmentUpload,
  source: AttachmentContent,
): Promise<PromptAttachment> {
  // Not inside `deferTaskRowChanges`: while the file is on its way, the news of all tasks would be held back.
  const storeForTask = async (taskId: string) => {
    const stored = await taskAttachments.store(taskId, { name, mimeType, source, description, uploadId })
    // Sent only after the file is stored. If storing throws, nobody is told.
    events.emit('task-resources-changed', { taskId })
    return stored
  }
  // For places without a task: the file is written, but no resource is recorded and no event sent.
  const storeIn = async (folder: string) => {
    const { path } = await storeAttachmentUpload(folder, name, mimeType, source, maxAttachmentBytes)
    return { name, mimeType, path }
  }
  switch (target.kind) {
    case 'task':
      return storeForTask(target.taskId)
    case 'terminal':
      return terminal.storeUpload(target.terminalId, { name, mimeType, source })
    case 'staging':
      return storeIn(attachmentFolders.staging)
    case 'session': {
      const { sessionId } = target
      const session = db.getSessionMetadata(sessionId)
      if (!session) throw new SessionNotFoundError(sessionId)
      // The task wins over the session, so an upload from any of its sessions lands in the same
      // folder as one to the task.
      if (session.taskId) return storeForTask(session.taskId)
      // Sessions without a task each get a folder of their own, named by their id, below the
      // folder for no task.
      return storeIn(sessionAttachmentFolder(attachmentFolders.ofTask(null), sessionId))
    }
  }
}

/**
 * The content of an upload. Over HTTP the bytes are still arriving; from a window of this desktop they come complete.
 */
function readContent(bytes: unknown): AttachmentContent | undefined {
  // The page is to hear why its upload was refused, so the connection stays when nobody reads on.
  if (bytes instanceof Readable) return bytes.iterator({ destroyOnReturn: false })
  if (bytes instanceof ArrayBuffer) return new Uint8Array(bytes)
  // A view may cover only part of its buffer. For 5 bytes at offset 8 of a larger buffer, this
  // takes just those 5, where `bytes.buffer` alone would bring in its neighbours.
  if (ArrayBuffer.isView(bytes)) return new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // `uploadAttachment` turns this into a refusal.
  return undefined
}
