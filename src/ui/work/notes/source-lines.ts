export interface SourceRange {
  start: number
  end: number
}

/** The source lines that a node of the drawn note shows; null for a node that isn't part of the note's text. */
export function sourceLinesOfNode(node: Node, container: Element): SourceRange | null {
  const element = node instanceof Element ? node : node.parentElement
  if (!element || !container.contains(element) || element.closest('[data-note-comment-slot]')) return null
  const block = element.closest('[data-source-start]')
  if (!block || !container.contains(block)) return null
  const start = Number(block.getAttribute('data-source-start') ?? Number.NaN)
  const end = Number(block.getAttribute('data-source-end') ?? Number.NaN)
  return Number.isNaN(start) || Number.isNaN(end) ? null : { start, end }
}

/**
 * The top-level blocks of a drawn note. Comments in it contain such blocks too, which count lines of their own, so
 * these are left out.
 */
export const sourceBlocksOf = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>('[data-source-start]')].filter(
    (block) => !block.closest('[data-note-comment-slot]'),
  )

/** The source line at the top of the visible part of a drawn note. */
export function firstVisibleLine(container: Element, scroller: Element): number | undefined {
  const { top } = scroller.getBoundingClientRect()
  const visible = sourceBlocksOf(container).find((block) => block.getBoundingClientRect().bottom > top)
  return visible && sourceLinesOfNode(visible, container)?.start
}
