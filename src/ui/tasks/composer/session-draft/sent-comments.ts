import type { ReviewItem } from '#common/reviews/review-item.ts'
import { withoutComments } from '#ui/session/transcript/requests/reviews/review-prompt.ts'

/** A draft's prompt without the comments that another session has got by now, and the comments that are left to send. */
export function withoutSentComments(text: string, ids: readonly string[], items: readonly ReviewItem[]) {
  const attached = items.filter(({ id }) => ids.includes(id))
  const sent = attached.filter(({ delivery }) => delivery.state === 'sent')
  const sentIds = new Set(sent.map(({ id }) => id))
  return {
    // Those of another worktree than the prompt's are named by their whole path.
    text: sent.reduce(
      (left, item) => withoutComments(withoutComments(left, [item], item.root ?? undefined), [item], undefined),
      text,
    ),
    reviewItemIds: ids.filter((id) => !sentIds.has(id)),
  }
}
