/*
 * Checks attachment records against the disk before anybody relies on them. `validateAttachments`
 * stops at the first bad record, while `presentAttachments` merely drops it; both ask
 * `whyMissing`, which looks at the file at that moment and remembers nothing. The two guards at
 * the end look at the shape of an unknown value alone, and tell records that name a path from
 * those that carry their bytes in `data`.
 */
import { statSync, type Stats } from 'node:fs'
import { isAbsolute } from 'node:path'
import { isRecord } from '#common/json/read.ts'
import type { InlineAttachment, PromptAttachment } from '#common/session/attachments.ts'

export const maxPromptAttachments = 20

export class AttachmentMissingError extends Error {
  override name = 'AttachmentMissingError'
  readonly attachmentName: string
  readonly reason: string

  constructor(attachmentName: string, reason: string) {
    super(`Attachment "${attachmentName}" ${reason}`)
    this.attachmentName = attachmentName
    this.reason = reason
  }
}

/** A record still carries its bytes; only readers of stored prompts take those. */
export class AttachmentFormatOutdatedError extends Error {
  override name = 'AttachmentFormatOutdatedError'

  constructor() {
    super('The attachment is in an older form. Attach the file again.')
  }
}

export class AttachmentTooLargeError extends Error {
  override name = 'AttachmentTooLargeError'
  readonly limitBytes: number
  readonly attachmentName: string

  constructor(limitBytes: number, attachmentName: string) {
    super(`Attachment "${attachmentName}" is larger than ${limitBytes} bytes`)
    this.limitBytes = limitBytes
    this.attachmentName = attachmentName
  }
}

/** Fails with the first thing that is wrong. */
export function validateAttachments(attachments: readonly PromptAttachment[]): void {
  if (attachments.length > maxPromptAttachments) {
    throw new Error(`Too many attachments: ${attachments.length} (max ${maxPromptAttachments})`)
  }
  for (const attachment of attachments) {
    // Asked before the path, because a record that carries its bytes may have no path to check.
    if ('data' in attachment) throw new AttachmentFormatOutdatedError()
    const reason = whyMissing(attachment.path)
    if (reason) throw new AttachmentMissingError(attachment.name, reason)
  }
}

/** Those of stored attachments whose files are still there: one that has gone takes no other with it. */
export function presentAttachments(attachments: readonly PromptAttachment[]): PromptAttachment[] {
  return attachments.filter(({ path }) => !whyMissing(path))
}

/**
 * Null means that the file is there. Any other result is the end of a sentence, which
 * `AttachmentMissingError` puts after the attachment's name.
 */
function whyMissing(path: string): string | null {
  // `isAbsolute` throws a TypeError for anything but a string, so the type is tested first, at run
  // time too.
  if (typeof path !== 'string' || !isAbsolute(path)) return `path must be absolute: ${path}`
  let stats: Stats
  try {
    // Links are followed: one to a regular file passes, and one that leads nowhere counts as
    // missing.
    stats = statSync(path)
  } catch {
    return `does not exist: ${path}`
  }
  return stats.isFile() ? null : `is not a regular file: ${path}`
}

export function isPromptAttachment(value: unknown): value is PromptAttachment {
  // A record with both a path and `data` counts as inline, so no value passes both guards.
  return hasTexts(value, ['name', 'mimeType', 'path']) && !('data' in value)
}

export function isInlineAttachment(value: unknown): value is InlineAttachment {
  return hasTexts(value, ['name', 'mimeType', 'data'])
}

function hasTexts(value: unknown, members: string[]): value is Record<string, unknown> {
  return isRecord(value) && members.every((member) => typeof value[member] === 'string')
}
