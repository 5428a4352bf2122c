/*
 * Turns a failure to attach a file into one translated message. A size failure reads the same
 * whether it comes as an `AttachmentTooLargeError` or as a `too_large` reason in an error's data.
 * A blocked upload has its own text, and what remains passes the error's message on as the reason.
 */
import { finiteNumberOf } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { byteSize } from '#ui/session/byte-size.ts'
import { maxAttachmentBytes } from '#common/session/attachments.ts'
import { blockedUploadCode, errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'

export class AttachmentTooLargeError extends Error {
  override readonly name = 'AttachmentTooLargeError'
  readonly fileName: string
  readonly limitBytes: number | undefined

  constructor(fileName: string, limitBytes?: number) {
    super(`${fileName} is too large to be attached`)
    this.fileName = fileName
    this.limitBytes = limitBytes
  }
}

/**
 * An undefined limit falls back to `maxAttachmentBytes`, so an error that carries no limit still
 * names one.
 */
export function describeAttachmentTooLarge(t: Translator, fileName: string, limitBytes = maxAttachmentBytes): string {
  return t('chat.attachTooLarge', { name: fileName, max: byteSize(t, limitBytes) })
}

/** Why a file could not be attached, and what to do about it. */
export function describeAttachmentFailure(t: Translator, fileName: string, error: unknown): string {
  if (error instanceof AttachmentTooLargeError) {
    return describeAttachmentTooLarge(t, error.fileName || fileName, error.limitBytes)
  }
  if (errorCodeOf(error) === blockedUploadCode) return t('composer.attachment.blocked', { name: fileName })
  const { reason: refusal, limit } = errorDataOf(error)
  if (refusal === 'too_large') {
    return describeAttachmentTooLarge(t, fileName, finiteNumberOf(limit))
  }
  const reason = error instanceof Error ? error.message : ''
  // A thrown value that is no `Error` leaves the reason empty, and `trim` drops a space left at
  // the end.
  return t('composer.attachment.failed', { name: fileName, reason }).trim()
}
