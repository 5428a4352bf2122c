import { statSync, type Stats } from 'node:fs'
import { isAbsolute } from 'node:path'
import { CodedError } from '#common/server/coded-error.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'

export class AttachmentMissingError extends CodedError {
  override name = 'AttachmentMissingError'

  constructor(attachmentName: string, reason: string) {
    const message = `Attachment "${attachmentName}" ${reason}`
    super('attachment_missing', message, { kind: 'conflict', data: { name: attachmentName } })
  }
}

/** An attachment's record still carries its bytes. Only readers of stored prompts accept such records. */
export class AttachmentFormatOutdatedError extends CodedError {
  override name = 'AttachmentFormatOutdatedError'

  constructor() {
    super('attachment_outdated', 'The attachment is in an older form. Attach the file again.', { kind: 'invalid' })
  }
}

export class AttachmentTooLargeError extends CodedError {
  override name = 'AttachmentTooLargeError'

  /** `bytes`: the size as far as it is known. */
  constructor(limit: number, attachmentName: string, bytes: number) {
    const message = `Attachment "${attachmentName}" is larger than ${limit} bytes`
    const data = { reason: 'too_large', name: attachmentName, bytes, limit }
    super('attachment_too_large', message, { kind: 'too-large', data })
  }
}

/** Fails with the first problem that it finds. */
export function validateAttachments(attachments: readonly PromptAttachment[]): void {
  if (attachments.length > maxPromptAttachments) {
    const message = `Too many attachments: ${attachments.length} (max ${maxPromptAttachments})`
    throw new CodedError('too_many_attachments', message, { kind: 'invalid' })
  }
  for (const attachment of attachments) {
    if ('data' in attachment) throw new AttachmentFormatOutdatedError()
    const reason = whyMissing(attachment.path)
    if (reason) throw new AttachmentMissingError(attachment.name, reason)
  }
}

/**
 * The stored attachments whose files still exist. The others are left out, so that one missing file doesn't spoil the
 * rest.
 */
export function presentAttachments(attachments: readonly PromptAttachment[]): PromptAttachment[] {
  return attachments.filter(({ path }) => !whyMissing(path))
}

function whyMissing(path: string): string | null {
  if (typeof path !== 'string' || !isAbsolute(path)) return `path must be absolute: ${path}`
  let stats: Stats
  try {
    stats = statSync(path)
  } catch {
    return `does not exist: ${path}`
  }
  return stats.isFile() ? null : `is not a regular file: ${path}`
}
