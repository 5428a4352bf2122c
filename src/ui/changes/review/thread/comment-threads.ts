import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { CommentDelivery } from '../comments/use-comment-delivery.ts'
import type { CommentWrites } from '../comments/use-comment-writes.ts'
import type { CommentDraft } from '../comment-placement.ts'

/** What the threads of a view share. */
export interface CommentThreads {
  /** Names the home whose draft the view writes. */
  storeKey: string
  comments: ReadonlyMap<string, ReviewItem>
  /** What the back end has: nothing else can be sent. */
  savedIds: ReadonlySet<string>
  draft: CommentDraft | undefined
  /** People know a note by its name. */
  noteName: string | undefined
  delivery: CommentDelivery
  writes: CommentWrites
  /** Shows which lines a comment is about. */
  selectLines: (commentId: string) => void
  /** Gives the focus back to what is commented on. */
  leave: () => void
}

/** On a comment's card; its value is the comment's id. */
export const commentAttribute = 'data-review-comment'
/** Around the field in which a comment's words are changed, and around the one for a new comment. */
export const commentEditAttribute = 'data-review-comment-edit'
export const draftAttribute = 'data-review-draft'
