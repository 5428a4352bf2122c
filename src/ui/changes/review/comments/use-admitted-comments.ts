import { useMemo, useState } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { useCommentViewOptions } from './comment-view-options.ts'

/**
 * The comments that a view shows. Resolved ones are hidden unless the person wants them; what is resolved while they look at
 * it stays until they look at something else, which has another `viewKey`.
 */
export function useAdmittedComments(comments: readonly ReviewItem[], viewKey: string): readonly ReviewItem[] {
  const [{ showResolved }] = useCommentViewOptions()
  const [kept, setKept] = useState<{ viewKey: string; ids: ReadonlySet<string> }>({ viewKey, ids: new Set() })
  const ids = kept.viewKey === viewKey ? kept.ids : new Set<string>()
  const missing = comments.filter(({ id, resolvedAt }) => resolvedAt === null && !ids.has(id))
  // What is open now is on screen, and stays when it gets resolved.
  if (kept.viewKey !== viewKey || missing.length > 0) {
    setKept({ viewKey, ids: new Set([...ids, ...missing.map(({ id }) => id)]) })
  }
  return useMemo(
    () => comments.filter(({ id, resolvedAt }) => showResolved || resolvedAt === null || ids.has(id)),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the kept ids change only together with `kept`
    [comments, showResolved, kept],
  )
}
