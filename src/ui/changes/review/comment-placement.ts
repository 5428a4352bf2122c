import type { ReviewItem } from '#common/reviews/review-item.ts'

/** Lines of one side, both ends included. */
export type CommentRange = Pick<ReviewItem, 'side' | 'startLine' | 'endLine'>

/** Where a comment stands in the file as shown. */
export interface CommentPlacement extends CommentRange {
  /** `unloaded`: in a part of the file that isn't read yet. `outdated`: its lines are gone, and it stands near them. */
  state: 'exact' | 'moved' | 'unloaded' | 'outdated'
}

/** The one comment that a place's views are writing. */
export type CommentDraft = CommentRange &
  Pick<ReviewItem, 'path' | 'quoted' | 'excerpt' | 'baseRevision' | 'scope' | 'note'> & {
    /** The whole text of the working copy in which the lines were chosen, and where. */
    seen?: Pick<ReviewItem, 'startLine' | 'endLine'> & { text: string }
  }

/** What stands below one line: the comments on it, from the oldest, and then the one that is being written. */
export interface CommentThread {
  comments: { id: string; placement: CommentPlacement }[]
  draft: boolean
}
