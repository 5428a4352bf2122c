/*
 * Filters, sorts and groups a task's comments for a list. The comments are first put in order of
 * place, then by activity if asked, and only then split up. Grouping keeps that order within each
 * group, so the first item of a file group can stand for the whole group when the groups are
 * sorted.
 */
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { compareLines, latestActivity, unreadReply } from '../comments/comment-status.ts'
import type { CommentViewOptions } from '../comments/comment-view-options.ts'

export const commentGroupStatuses = ['unread', 'unsent', 'queued', 'sent', 'resolved'] as const
export type CommentGroupStatus = (typeof commentGroupStatuses)[number]

export interface CommentGroup {
  key: string
  items: readonly ReviewItem[]
  status?: CommentGroupStatus
  path?: string
  /** Only where comments of several worktrees are shown. */
  worktree?: ChangesWorktree
}

/**
 * The order of the checks decides: an unread answer wins over being resolved, and resolved wins
 * over any state of delivery.
 */
function groupStatus(item: ReviewItem): CommentGroupStatus {
  if (unreadReply(item)) return 'unread'
  if (item.resolvedAt !== null) return 'resolved'
  if (item.delivery.state === 'attached' || item.sendingSessionId !== null) return 'queued'
  return item.delivery.state
}

/** The comments of a task, as a list shows them. `kept` are shown even if they are resolved. */
export function groupComments(
  comments: readonly ReviewItem[],
  { groupBy, sortBy, showResolved }: CommentViewOptions,
  worktrees: readonly ChangesWorktree[],
  kept: ReadonlySet<string>,
): CommentGroup[] {
  const rankOf = ({ homeKey }: ReviewItem) => {
    const rank = worktrees.findIndex(({ resourceId }) => resourceId === homeKey)
    // Comments whose worktree isn't in the list come last: with two worktrees they get rank 2.
    return rank < 0 ? worktrees.length : rank
  }
  const compareActivity = (one: ReviewItem, other: ReviewItem) => latestActivity(other) - latestActivity(one)
  const inPlace = comments
    .filter(({ id, resolvedAt }) => showResolved || resolvedAt === null || kept.has(id))
    .toSorted(
      (one, other) => rankOf(one) - rankOf(other) || one.path.localeCompare(other.path) || compareLines(one, other),
    )
  // Sorting is stable, so comments with equal activity stay in order of place.
  const sorted = sortBy === 'activity' ? inPlace.toSorted(compareActivity) : inPlace

  if (groupBy === 'none') return [{ key: 'all', items: sorted }]
  if (groupBy === 'status') {
    const byStatus = Map.groupBy(sorted, groupStatus)
    // Groups follow the fixed order of the statuses, not the order in which comments turn up, and
    // a status without comments gets no group.
    return commentGroupStatuses.flatMap((status) => {
      const items = byStatus.get(status)
      return items ? [{ key: status, status, items }] : []
    })
  }
  // The home key is part of the key, so the same path in two worktrees gives two groups.
  const byFile = Map.groupBy(sorted, ({ homeKey, path }) => `${homeKey}\0${path}`)
  // A group has at least one item. When sorted by activity, its first is the most recent one,
  // which then ranks the group within its worktree.
  const groups = [...byFile].map(([key, items]) => ({ key, items, first: items[0]! }))
  return groups
    .toSorted(
      (one, other) =>
        rankOf(one.first) - rankOf(other.first) ||
        (sortBy === 'activity' ? compareActivity(one.first, other.first) : 0) ||
        one.first.path.localeCompare(other.first.path),
    )
    .map(({ key, items, first: { path, homeKey } }) => {
      const worktree = worktrees.length > 1 && worktrees.find(({ resourceId }) => resourceId === homeKey)
      return { key, path, items, ...(worktree && { worktree }) }
    })
}
