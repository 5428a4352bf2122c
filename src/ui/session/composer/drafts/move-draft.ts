import { mergeIntoDraft } from './merge-drafts.ts'
import type { PromptDraft } from './session-drafts.ts'

/**
 * Moves a draft to another place. It is emptied only when the other one is stored, and keeps what was typed meanwhile.
 */
export async function moveDraft(
  from: PromptDraft,
  to: PromptDraft,
  place: 'before' | 'behind' = 'before',
): Promise<void> {
  await Promise.all([from.loaded, to.loaded])
  const { text, attachments } = from.read()
  if (text.trim() === '' && attachments.length === 0) return
  const moved = { text, attachments }
  to.write(place === 'before' ? mergeIntoDraft(to.read(), moved) : mergeIntoDraft(moved, to.read()))
  await to.save()
  const now = from.read()
  if (now.text === text && now.attachments === attachments) from.clear()
}
