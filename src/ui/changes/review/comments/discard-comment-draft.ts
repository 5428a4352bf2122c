import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { commentHomes } from './comment-homes.ts'
import { commentTexts } from './comment-texts.ts'

/** The person lets go of the comment that they were writing, and can take it back. */
export function discardCommentDraft(storeKey: string): void {
  const key = `draft:${storeKey}` as const
  const [draft, text] = [commentHomes.draftOf(storeKey), commentTexts.read(key)]
  commentHomes.discardDraft(storeKey)
  if (!draft || !text?.trim()) return
  toast.info({
    title: translate('changesOverlay.commentDeletedAnnounce'),
    message: text,
    actions: [
      {
        label: translate('common.undo'),
        effect: 'in-place',
        onClick() {
          // What was begun since gives way, and can be taken back in its turn.
          discardCommentDraft(storeKey)
          commentHomes.setDraft(storeKey, draft)
          commentTexts.set(key, text)
        },
      },
    ],
  })
}
