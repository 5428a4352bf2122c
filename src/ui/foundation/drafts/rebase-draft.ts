/*
 * Merges three versions of a draft, joining attachments by id here and leaving text and fields to
 * helpers.
 */
import { mergeStoredAttachments, type ComposerDraft } from './composer-draft.ts'
import { mergeFields } from './merge-fields.ts'
import { mergeEdits } from './merge-texts.ts'

/** `theirs`, with all that was done to `ours` since both were `base`. */
export function rebaseDraft(base: ComposerDraft, theirs: ComposerDraft, ours: ComposerDraft): ComposerDraft {
  const idsOf = ({ attachments }: ComposerDraft) => new Set(mergeStoredAttachments(attachments, []).map(({ id }) => id))
  const before = idsOf(base)
  // Base a, b and ours a gives b, which then goes from their list too.
  const removed = before.difference(new Set(ours.attachments.map(({ id }) => id)))
  const kept = mergeStoredAttachments(theirs.attachments, ours.attachments).filter(({ id }) => !removed.has(id))
  // A file that base had and theirs lacks is not added here, so their removal stands.
  const added = ours.attachments.filter(({ id }) => !before.has(id) && !kept.some((each) => each.id === id))
  return {
    ...mergeFields(base, theirs, ours),
    text: mergeEdits(base.text, theirs.text, ours.text),
    attachments: [...kept, ...added],
  }
}
