import type { CodeViewItem } from '@pierre/diffs'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { CommentDraft, CommentPlacement } from '../review/comment-placement.ts'

/** What stands below a line: a comment, or the one that is being written. */
export type ViewerAnnotation =
  | { kind: 'comment'; comment: ReviewItem; placement: CommentPlacement | null }
  | { kind: 'draft'; draft: CommentDraft }

/** It is drawn anew only when its `version` rises. */
export type ViewerItem = CodeViewItem<ViewerAnnotation>
