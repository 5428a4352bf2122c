import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import type { ComposerAttachment } from '../attachments/composer-attachment.ts'
import type { DraftContent } from './session-drafts.ts'

/** Adds text and attachments to a draft, and keeps what it has. */
export function mergeIntoDraft(draft: DraftContent, { text, attachments }: DraftContent): DraftContent {
  return {
    text: mergeTexts(text, draft.text),
    attachments: mergeAttachments(attachments, draft.attachments),
  }
}

/** Joins two lists of files. A file that is in both is taken from the second one, which may have its bytes. */
export function mergeAttachments(
  first: readonly ComposerAttachment[],
  second: readonly ComposerAttachment[],
): ComposerAttachment[] {
  const isSame = (one: ComposerAttachment, other: ComposerAttachment) =>
    one.id === other.id || (one.path !== undefined && one.path === other.path)
  const kept = first.map((attachment) => second.find((other) => isSame(attachment, other)) ?? attachment)
  return [...kept, ...second.filter((attachment) => !kept.includes(attachment))]
}
