import { hasTexts } from '#common/json/checks.ts'

/** How many attachments one prompt may have. */
export const maxPromptAttachments = 20
export const maxAttachmentBytes = 209_715_200

/** A file that goes with a prompt. The bytes stay on disk; prompts carry only this reference. */
export interface PromptAttachment {
  name: string
  mimeType: string
  /** Absolute path of a regular file. */
  path: string
}

/** The older form with its bytes inline (Base64). Only readers of stored prompts accept it, and turn it into a file. */
export interface InlineAttachment {
  name: string
  mimeType: string
  data: string
}

/** A record with both a path and bytes is of the older form. */
export const isPromptAttachment = (value: unknown): value is PromptAttachment =>
  hasTexts(value, ['name', 'mimeType', 'path']) && !('data' in value)

export const isInlineAttachment = (value: unknown): value is InlineAttachment =>
  hasTexts(value, ['name', 'mimeType', 'data'])
