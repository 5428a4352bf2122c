import type { Point } from './drag-machine.ts'

/** How near an edge the pointer has to be, and how fast it scrolls right at the edge, in pixels for each frame. */
const zonePx = 48
const fastestPx = 18

/** Negative towards the start. An area that is too small for both zones shares its room between them. */
function edgeSpeed(position: number, start: number, end: number): number {
  const zone = Math.min(zonePx, (end - start) / 3)
  if (zone <= 0) return 0
  const nearness = (distance: number) => Math.min(1, Math.max(0, (zone - distance) / zone))
  return Math.round(fastestPx * (nearness(end - position) - nearness(position - start)))
}

/** Answers whether the element has moved. */
function scrollElement(element: HTMLElement, by: { left?: number; top?: number }): boolean {
  const { scrollLeft, scrollTop } = element
  if (by.left) element.scrollLeft += by.left
  if (by.top) element.scrollTop += by.top
  return element.scrollLeft !== scrollLeft || element.scrollTop !== scrollTop
}

/** What scrolls while a drag is near its edges. */
export interface ScrolledAreas {
  /** The board, which moves sideways. */
  board: HTMLElement | null
  /** The list or column that lies under the pointer. */
  scroller: HTMLElement | null
  /** The drop bar, which may lie over the list's first rows. */
  bar: Element | null
}

/** Scrolls a step towards the edge that the pointer is near. Answers whether anything has moved. */
export function scrollAtEdges({ x, y }: Point, { board, scroller, bar }: ScrolledAreas): boolean {
  let hasScrolled = false
  if (board) {
    const { left, right } = board.getBoundingClientRect()
    hasScrolled = scrollElement(board, { left: edgeSpeed(x, Math.max(left, 0), Math.min(right, innerWidth)) })
  }
  if (!scroller) return hasScrolled
  const { bottom, top } = scroller.getBoundingClientRect()
  const barBox = bar?.getBoundingClientRect()
  const covered = top + Number(scroller.dataset.scrollInsetTop ?? 0)
  const start = barBox && barBox.top < covered + barBox.height ? Math.max(covered, barBox.bottom) : covered
  if (y < covered && document.elementFromPoint(x, y)?.closest('[data-lane-header]')) return hasScrolled
  return (
    scrollElement(scroller, { top: edgeSpeed(y, Math.max(start, 0), Math.min(bottom, innerHeight)) }) || hasScrolled
  )
}
