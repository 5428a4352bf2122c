/*
 * Decides how a file goes with the prompt: by its path where the back end can read it in place,
 * otherwise by its bytes.
 */
import { baseName } from '#common/text/base-name.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { maxAttachmentBytes } from '#common/session/attachments.ts'
import { describeAttachmentTooLarge } from './attachment-errors.ts'
import { createId, isImage, type ComposerAttachment } from './composer-attachment.ts'
import type { FileAccess } from './file-access.ts'
import { describeFile } from './uploader.ts'

/** Makes an attachment of a pasted, dropped or chosen file; null for a file that can't be sent. */
export async function preparePastedFile(file: File, access: FileAccess): Promise<ComposerAttachment | null> {
  // An empty file is dropped without a toast, unlike one that is too large.
  if (file.size === 0) return null
  const { name, mimeType } = describeFile(file)
  const path = await access.pathForFile(file)
  if (path !== undefined) {
    const attachment = { id: createId(), name: file.name || baseName(path), mimeType, path }
    return isImage(attachment) ? { ...attachment, blob: file } : attachment
  }
  // The limit applies only to bytes that must be uploaded. A larger file with a readable path has
  // already been returned above.
  if (file.size > maxAttachmentBytes) {
    toast.error({
      title: translate('chat.attachFailed.title'),
      message: describeAttachmentTooLarge(translate, name),
    })
    return null
  }
  return { id: createId(), name, mimeType, blob: file }
}
