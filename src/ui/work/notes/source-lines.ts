export interface SourceRange {
  start: number
  end: number
}

/** Which lines of a note's source a place of the drawn note shows; null for what isn't of the note. */
export function sourceLinesOfNode(node: Node, container: Element): SourceRange | null {
  const element = node instanceof Element ? node : node.parentElement
  if (!element || !container.contains(element) || element.closest('[data-note-comment-slot]')) return null
  const block = element.closest('[data-source-start]')
  if (!block || !container.contains(block)) return null
  const start = Number(block.getAttribute('data-source-start') ?? Number.NaN)
  const end = Number(block.getAttribute('data-source-end') ?? Number.NaN)
  return Number.isNaN(start) || Number.isNaN(end) ? null : { start, end }
}

/** The blocks of a drawn note. What its comments say is drawn in blocks, too, whose lines are their own. */
export const sourceBlocksOf = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>('[data-source-start]')].filter(
    (block) => !block.closest('[data-note-comment-slot]'),
  )

/** The line of the source at which the visible part of a drawn note begins. */
export function firstVisibleLine(container: Element, scroller: Element): number | undefined {
  const { top } = scroller.getBoundingClientRect()
  const visible = sourceBlocksOf(container).find((block) => block.getBoundingClientRect().bottom > top)
  return visible && sourceLinesOfNode(visible, container)?.start
}
