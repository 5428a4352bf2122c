import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import type { ComposerAttachment } from '../attachments/composer-attachment.ts'
import type { DraftContent } from './session-drafts.ts'

/** Adds to a draft, and keeps all that it holds. */
export function mergeIntoDraft(draft: DraftContent, { text, attachments }: DraftContent): DraftContent {
  return {
    text: mergeTexts(text, draft.text),
    attachments: mergeAttachments(attachments, draft.attachments),
  }
}

/** A file that is in both lists stays as the second one has it, which may know its bytes. */
export function mergeAttachments(
  first: readonly ComposerAttachment[],
  second: readonly ComposerAttachment[],
): ComposerAttachment[] {
  const isSame = (one: ComposerAttachment, other: ComposerAttachment) =>
    one.id === other.id || (one.path !== undefined && one.path === other.path)
  const kept = first.map((attachment) => second.find((other) => isSame(attachment, other)) ?? attachment)
  return [...kept, ...second.filter((attachment) => !kept.includes(attachment))]
}
