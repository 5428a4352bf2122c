import type { AttachmentUploadTarget } from '#common/records/attachment-upload.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { baseName } from '#common/text/base-name.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { AttachmentTooLargeError } from './attachment-errors.ts'
import { createId } from './composer-attachment.ts'
import type { FileAccess } from './file-access.ts'

export interface FileDescription {
  name: string
  mimeType: string
  description?: string
  uploadId?: string
}

export type UploadProgress = (fraction: number) => void

/** Brings files to where the back end can read them. */
export interface AttachmentUploader {
  upload: (
    target: AttachmentUploadTarget,
    file: FileDescription,
    bytes: Blob,
    onProgress?: UploadProgress,
  ) => Promise<PromptAttachment>
  uploadFromPath(target: AttachmentUploadTarget, path: string, file: FileDescription): Promise<PromptAttachment>
  readonly access: FileAccess
}

export const createAttachmentUploader = (
  { agent, connection }: Pick<BackendClient, 'agent' | 'connection'>,
  access: FileAccess,
): AttachmentUploader => ({
  access,
  async upload(target, file, blob, onProgress) {
    if (connection) return agent.uploadAttachment({ target, ...file, bytes: blob }, onProgress && { onProgress })
    // Inside the application neither a blob nor a function can be handed over, and there is nothing to wait for.
    return agent.uploadAttachment({ target, ...file, bytes: await blob.arrayBuffer() })
  },
  uploadFromPath: (target, path, file) => agent.uploadAttachmentFromPath({ target, path, ...file }),
})

/** Answers the path of a file that the back end can read in place, and uploads any other. */
export async function prepareFileAttachment(
  file: File,
  target: AttachmentUploadTarget,
  uploader: AttachmentUploader,
): Promise<PromptAttachment> {
  const path = await uploader.access.pathForFile(file)
  const description = describeFile(file)
  return path === undefined
    ? uploadOnce(target, checkSize(file, description.name), (uploadId) =>
        uploader.upload(target, { ...description, uploadId }, file),
      )
    : { ...description, name: file.name || baseName(path), path }
}

/** Uploads a file even when the back end could read it in place, so that the session has a copy of its own. */
export async function uploadPromptFile(
  file: File,
  target: AttachmentUploadTarget,
  uploader: AttachmentUploader,
  description?: string,
): Promise<PromptAttachment> {
  const about = { ...describeFile(file), ...(description !== undefined && { description }) }
  checkSize(file, about.name)
  const path = await uploader.access.pathForFile(file)
  return uploadOnce(target, file, (uploadId) =>
    path === undefined
      ? uploader.upload(target, { ...about, uploadId }, file)
      : uploader.uploadFromPath(target, path, { ...about, uploadId }),
  )
}

/**
 * Failed uploads, with their ids. The back end may have such a file all the same, so the next upload of the file uses
 * the same id.
 */
const failed = new Map<string, { file: File; uploadId: string }>()

async function uploadOnce(
  target: AttachmentUploadTarget,
  file: File,
  send: (uploadId: string) => Promise<PromptAttachment>,
): Promise<PromptAttachment> {
  const key = JSON.stringify([target, file.name, file.size])
  const earlier = failed.get(key)
  failed.delete(key)
  const uploadId = earlier && (await hasSameBytes(earlier.file, file)) ? earlier.uploadId : createId()
  try {
    return await send(uploadId)
  } catch (err) {
    failed.set(key, { file, uploadId })
    throw err
  }
}

async function hasSameBytes(one: File, other: File): Promise<boolean> {
  // A file that was changed on the disk since it was chosen can't be read any more.
  const contents = await Promise.all([one.arrayBuffer(), other.arrayBuffer()]).catch(() => undefined)
  if (!contents) return false
  const [bytes, others] = contents.map((content) => new Uint8Array(content))
  return bytes!.every((byte, place) => byte === others![place])
}

function checkSize(file: File, name: string): File {
  if (file.size > maxAttachmentBytes) throw new AttachmentTooLargeError(name, maxAttachmentBytes)
  return file
}

/** The name and type of a file. Pictures from the clipboard have no name, and get one. */
export function describeFile({ name, type }: File): { name: string; mimeType: string } {
  const ending = type.split('/')[1]?.replace('+xml', '')
  return { name: name || `pasted-${ending || 'file'}`, mimeType: type || 'application/octet-stream' }
}
