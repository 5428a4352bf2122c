import type { RefObject } from 'react'
import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'

/** Requests to show a note's heading. They are kept for a while, because the note may still have to be read. */
const sectionRequests = createRequestChannel<string>({ retain: { ttlMs: 30_000 } })

/** Scrolls the note's view to the heading with this slug. */
export const requestNoteSection = (noteId: string, slug: string): void => sectionRequests.request(noteId, slug)

/** For views of a note: scrolls to the heading that is requested. */
export function useShownSection(noteId: string, body: RefObject<HTMLElement | null>): void {
  useAnswer(
    sectionRequests,
    (key, slug) => {
      const heading = key === noteId && body.current?.querySelector(`[data-heading-slug="${CSS.escape(slug)}"]`)
      if (!(heading instanceof HTMLElement)) return false
      heading.scrollIntoView({ block: 'start' })
      heading.tabIndex = -1
      heading.focus({ preventScroll: true })
      return true
    },
    [noteId, body],
  )
}

/** Requests to show a comment. They are kept for a while, because the task's comments may still have to be read. */
const commentRequests = createRequestChannel<string>({ retain: { ttlMs: 30_000 } })

/** Scrolls the note's view to a comment. */
export const requestNoteComment = (noteId: string, commentId: string): void =>
  commentRequests.request(noteId, commentId)

/**
 * For views of a note's comments. `show` answers false while the comment isn't drawn yet, and is called again after
 * each drawing.
 */
export function useShownNoteComment(noteId: string, show: (commentId: string) => boolean): void {
  useAnswer(commentRequests, (key, commentId) => key === noteId && show(commentId), [noteId, show])
}
