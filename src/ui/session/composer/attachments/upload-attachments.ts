import type { AttachmentUploadTarget } from '#common/records/attachment-upload.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { describeAttachmentFailure } from './attachment-errors.ts'
import { countAttachments, type ComposerAttachment } from './composer-attachment.ts'
import type { AttachmentUploader } from './uploader.ts'

export interface UploadOptions {
  upload: AttachmentUploader['upload']
  /** Called with the whole list, again and again while files are uploaded. */
  onUpdate?: (attachments: ComposerAttachment[]) => void
  /** Called for each pasted link; undefined where links have no task to belong to. */
  attachLink: ((link: string) => Promise<unknown>) | undefined
  /** Don't limit the number of files. */
  skipLimit?: boolean
}

export interface UploadedAttachments {
  attachments: PromptAttachment[]
  /** The given attachments with what the upload has changed, such as their paths. */
  updated: ComposerAttachment[]
}

const failureToastOf = (attachmentId: string) => `attachment-failed:${attachmentId}`

/**
 * Uploads the attachments that the back end can't read in place. It rejects unless all of them are ready, with the
 * reason for each failure. Files that were uploaded by then aren't uploaded again.
 */
export async function uploadPromptAttachments(
  attachments: readonly ComposerAttachment[],
  target: AttachmentUploadTarget,
  { upload, onUpdate, attachLink, skipLimit = false }: UploadOptions,
): Promise<UploadedAttachments> {
  const count = countAttachments(attachments)
  if (!skipLimit && count > maxPromptAttachments) {
    toast.error({
      title: translate('chat.sendFailed.title'),
      message: translate('chat.sendFailed.tooManyAttachments', { count, max: maxPromptAttachments }),
    })
    throw new Error(`Too many attachments: ${count} (max ${maxPromptAttachments})`)
  }

  const updated = [...attachments]
  const update = (place: number, attachment: ComposerAttachment) => {
    updated[place] = attachment
    onUpdate?.([...updated])
  }

  async function prepare(attachment: ComposerAttachment, place: number): Promise<PromptAttachment | null> {
    const { id, name, mimeType, path, blob, pastedLink } = attachment
    if (pastedLink) {
      if (attachLink && !attachment.uploaded) {
        await attachLink(pastedLink.link)
        update(place, { ...attachment, uploaded: true })
      }
      return null
    }
    // The back end removes in time what was uploaded for a start that never came about. The page has the bytes still.
    const mayBeGone = target.kind === 'staging' && attachment.uploaded && blob
    if (path !== undefined && !mayBeGone) return { name, mimeType, path }
    if (!blob) throw new Error('Attachment has no blob')

    const uploading: ComposerAttachment = { id, name, mimeType, blob, status: 'uploading' }
    update(place, uploading)
    toast.dismiss(failureToastOf(id))
    try {
      const record = await upload(target, { name, mimeType, uploadId: id }, blob, (progress) => {
        // The last news of the progress may come after the answer.
        if (updated[place]?.status === 'uploading') update(place, { ...uploading, progress })
      })
      update(place, { ...attachment, path: record.path, uploaded: true })
      return { name: record.name, mimeType: record.mimeType, path: record.path }
    } catch (err) {
      update(place, attachment)
      throw err
    }
  }

  const outcomes = await Promise.allSettled(attachments.map(prepare))
  const failures = outcomes.flatMap((outcome, place) =>
    outcome.status === 'rejected' ? [{ error: outcome.reason as unknown, attachment: attachments[place]! }] : [],
  )
  for (const { error, attachment } of failures) {
    toast.error({
      id: failureToastOf(attachment.id),
      title: translate('chat.sendFailed.title'),
      message: describeAttachmentFailure(translate, attachment.name, error),
    })
  }
  if (failures.length > 0) throw new Error('Attachment upload failed')
  return {
    attachments: outcomes.flatMap((outcome) =>
      outcome.status === 'fulfilled' && outcome.value ? [outcome.value] : [],
    ),
    updated,
  }
}
