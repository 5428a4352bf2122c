import type { RefObject } from 'react'
import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'

/** The note may still have to be read. */
const sectionRequests = createRequestChannel<string>({ retain: { ttlMs: 30_000 } })

/** Leads the person to a heading of a note, by its slug. */
export const requestNoteSection = (noteId: string, slug: string): void => sectionRequests.request(noteId, slug)

/** For what draws a note: scrolls to the heading that somebody asks for. */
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

/** The task's comments may still have to be read. */
const commentRequests = createRequestChannel<string>({ retain: { ttlMs: 30_000 } })

/** Leads the person to a comment on a note. */
export const requestNoteComment = (noteId: string, commentId: string): void =>
  commentRequests.request(noteId, commentId)

/** For what draws a note's comments. `show` answers false while the comment isn't there, and is asked again with each drawing. */
export function useShownNoteComment(noteId: string, show: (commentId: string) => boolean): void {
  useAnswer(commentRequests, (key, commentId) => key === noteId && show(commentId), [noteId, show])
}
