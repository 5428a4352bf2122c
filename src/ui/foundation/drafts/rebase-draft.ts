import { hashKey } from '@tanstack/react-query'
import type { JsonRecord } from '#common/json/read.ts'
import { mergeStoredAttachments, type ComposerDraft } from './composer-draft.ts'
import { mergeEdits } from './merge-texts.ts'

/** `theirs`, with all that was done to `ours` since both were `base`. */
export function rebaseDraft(base: ComposerDraft, theirs: ComposerDraft, ours: ComposerDraft): ComposerDraft {
  const merged: JsonRecord = { ...theirs }
  for (const name of Object.keys({ ...base, ...ours }) as (keyof ComposerDraft)[]) {
    if (hashKey([ours[name]]) === hashKey([base[name]])) continue
    if (ours[name] === undefined) delete merged[name]
    else merged[name] = ours[name]
  }
  const idsOf = ({ attachments }: ComposerDraft) => new Set(mergeStoredAttachments(attachments, []).map(({ id }) => id))
  const before = idsOf(base)
  const removed = before.difference(new Set(ours.attachments.map(({ id }) => id)))
  const kept = mergeStoredAttachments(theirs.attachments, ours.attachments).filter(({ id }) => !removed.has(id))
  const added = ours.attachments.filter(({ id }) => !before.has(id) && !kept.some((each) => each.id === id))
  return { ...merged, text: mergeEdits(base.text, theirs.text, ours.text), attachments: [...kept, ...added] }
}
