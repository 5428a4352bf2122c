import type { CodeViewItem } from '@pierre/diffs'
import type { CommentThread } from '../review/comment-placement.ts'

/** What stands below a line. */
export type ViewerAnnotation = CommentThread

/** What the viewer shows of a file. It is drawn anew only when its `version` rises. */
export type ViewerItem = CodeViewItem<ViewerAnnotation>
