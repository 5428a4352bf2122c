/*
 * Draws the comments of one line in the order of their placements, and the composer below them
 * when the draft belongs there.
 */
import type { CommentThread } from '../comment-placement.ts'
import { CommentCard } from './comment-card.tsx'
import type { CommentThreads } from './comment-threads.ts'
import { DraftComposer } from './draft-composer.tsx'
import styles from './thread.module.css'

/** What stands below one line. */
export function ThreadView({ threads, thread }: { threads: CommentThreads; thread: CommentThread }) {
  const { comments, draft } = threads
  return (
    <div className={styles.thread}>
      {thread.comments.map(({ id, placement }) => {
        // The thread holds only ids and placements. An id that the shared map doesn't have is
        // skipped.
        const item = comments.get(id)
        return item && <CommentCard key={id} threads={threads} item={item} placement={placement} />
      })}
      {thread.draft && draft && <DraftComposer threads={threads} draft={draft} />}
    </div>
  )
}
