import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { commentHomes } from './comment-homes.ts'
import { discardCommentDraft } from './discard-comment-draft.ts'

/** A place's views write one comment at a time. `name`: of the file or note that the open one is on. */
export function tellDraftPending(storeKey: string, name: string): void {
  const pending = commentHomes.draftOf(storeKey)
  toast.warning({
    id: 'comment-draft-pending',
    title: translate('changesOverlay.commentDraftPending', { path: name }),
    actions: [
      {
        label: translate('changesOverlay.commentDraftDiscard'),
        emphasis: 'danger',
        effect: 'in-place',
        onClick() {
          if (commentHomes.draftOf(storeKey) === pending) discardCommentDraft(storeKey)
        },
      },
    ],
  })
}
