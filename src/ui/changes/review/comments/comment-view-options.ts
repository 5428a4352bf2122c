/*
 * Keeps the grouping, order and visibility of resolved comments in one stored value that all users
 * of the hook share. Stored data is checked field by field on reading, and changes are merged into
 * what is stored.
 */
import { recordOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

export const commentGroupings = ['file', 'status', 'none'] as const
export const commentOrders = ['line', 'activity'] as const

/** How people look at comments, the same in every view. */
export interface CommentViewOptions {
  groupBy: (typeof commentGroupings)[number]
  sortBy: (typeof commentOrders)[number]
  showResolved: boolean
}

/**
 * An unknown or missing field falls back alone: `groupBy: 'x'` becomes 'file' while a valid
 * `sortBy` stays.
 */
const options = createStoredValue('commentView', (raw) => {
  const { groupBy, sortBy, showResolved } = recordOf(raw) ?? {}
  return {
    groupBy: commentGroupings.find((each) => each === groupBy) ?? 'file',
    sortBy: commentOrders.find((each) => each === sortBy) ?? 'line',
    showResolved: showResolved === 'on' ? ('on' as const) : ('off' as const),
  }
})

export function useCommentViewOptions(): [CommentViewOptions, (change: Partial<CommentViewOptions>) => void] {
  const { showResolved, ...stored } = usePageValue(options)
  return [{ ...stored, showResolved: showResolved === 'on' }, changeOptions]
}

/**
 * `showResolved` is stored as 'on' or 'off', so it is converted here, and left alone when the
 * change doesn't name it.
 */
const changeOptions = ({ showResolved, ...change }: Partial<CommentViewOptions>) =>
  options.update((stored) => ({
    ...stored,
    ...change,
    ...(showResolved !== undefined && { showResolved: showResolved ? 'on' : 'off' }),
  }))
