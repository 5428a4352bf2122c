import { useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { canHighlight, highlightNames, paintHighlight } from '#ui/session/transcript/search/page-highlights.ts'
import { bottomIn, findPassages, foldSpace, holdsPoint } from './passages.ts'
import type { PlanNote } from './plan-notes.ts'

/** The passage on which a comment is being written. */
export interface PlanSelection {
  quote: string
  /** The distance from the document's top to the end of the passage. */
  top: number
  /** The id of the comment, when an existing one is edited. */
  commentId?: string
}

interface PlanCommentsOptions {
  comments: readonly PlanNote[]
  /** The plan's text: when it changes, the document is drawn anew and the marks are set again. */
  source: string
  enabled: boolean
  locked: boolean
  document: RefObject<HTMLElement | null>
}

/** Lets the person comment on selected text of a plan, and marks the passages that have comments. */
export function usePlanComments({ comments, source, enabled, locked, document: root }: PlanCommentsOptions) {
  const [selection, setSelection] = useState<PlanSelection | null>(null)
  const passages = useRef<{ note: PlanNote; range: Range }[]>([])

  useLayoutEffect(() => {
    const element = root.current
    if (!element || !canHighlight()) return
    const ranges = findPassages(
      element,
      comments.map(({ quote }) => quote),
    )
    passages.current = comments.flatMap((note, index) => (ranges[index] ? [{ note, range: ranges[index] }] : []))
    paintHighlight(
      highlightNames.quote,
      element,
      passages.current.map(({ range }) => range),
    )
    return () => paintHighlight(highlightNames.quote, element, [])
  }, [comments, source, root])

  /** Opens the comment editor for the selected text, or for the marked passage that was clicked. */
  function planSelectionToComment(event?: { clientX: number; clientY: number }): void {
    const element = root.current
    if (!enabled || locked || !element) return
    const selected = getSelection()
    if (!selected || selected.isCollapsed) {
      const hit = event && passages.current.find(({ range }) => holdsPoint(range, event))
      if (hit) setSelection({ quote: hit.note.quote, top: bottomIn(element, hit.range), commentId: hit.note.id })
      return
    }
    const range = selected.getRangeAt(0)
    if (!element.contains(range.startContainer) || !element.contains(range.endContainer)) return
    const quote = foldSpace(selected.toString())
    if (quote !== '') setSelection({ quote, top: bottomIn(element, range) })
  }
  return { selection, closeComment: () => setSelection(null), planSelectionToComment }
}
