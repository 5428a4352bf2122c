/** How near an edge the pointer has to be, and how fast it scrolls right at the edge, in pixels for each frame. */
const zonePx = 48
const fastestPx = 18

/** Negative towards the start. An area that is too small for both zones shares its room between them. */
export function edgeSpeed(position: number, start: number, end: number): number {
  const zone = Math.min(zonePx, (end - start) / 3)
  if (zone <= 0) return 0
  const nearness = (distance: number) => Math.min(1, Math.max(0, (zone - distance) / zone))
  return Math.round(fastestPx * (nearness(end - position) - nearness(position - start)))
}

/** Answers whether the element has moved. */
export function scrollElement(element: HTMLElement, by: { left?: number; top?: number }): boolean {
  const { scrollLeft, scrollTop } = element
  if (by.left) element.scrollLeft += by.left
  if (by.top) element.scrollTop += by.top
  return element.scrollLeft !== scrollLeft || element.scrollTop !== scrollTop
}
