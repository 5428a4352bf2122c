import { useMemo, useState } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { unreadReply } from './comment-status.ts'
import { useCommentViewOptions } from './comment-view-options.ts'

/**
 * The comments that a view shows. Resolved ones are hidden unless the person wants them, has an answer to read there, or is
 * led to them.
 */
export function useAdmittedComments(
  comments: readonly ReviewItem[],
  viewKey: string,
  wantedId: string | undefined,
): readonly ReviewItem[] {
  const [{ showResolved }] = useCommentViewOptions()
  const kept = useKeptComments(comments, viewKey, (item) => {
    return item.resolvedAt === null || unreadReply(item) !== undefined || item.id === wantedId
  })
  return useMemo(() => comments.filter(({ id }) => showResolved || kept.has(id)), [comments, showResolved, kept])
}

/**
 * The ids of comments that were once to be shown. Such a comment stays when it gets resolved or read under the person's eyes,
 * until they look at something else, which has another `viewKey`.
 */
export function useKeptComments(
  comments: readonly ReviewItem[],
  viewKey: string,
  isShown: (item: ReviewItem) => boolean,
): ReadonlySet<string> {
  const [kept, setKept] = useState<{ viewKey: string; ids: ReadonlySet<string> }>({ viewKey, ids: new Set() })
  const ids = kept.viewKey === viewKey ? kept.ids : new Set<string>()
  const missing = comments.filter((item) => !ids.has(item.id) && isShown(item))
  if (kept.viewKey !== viewKey || missing.length > 0) {
    setKept({ viewKey, ids: new Set([...ids, ...missing.map(({ id }) => id)]) })
  }
  return kept.ids
}
