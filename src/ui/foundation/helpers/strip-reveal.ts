const tolerancePx = 1

interface RevealOptions {
  /** No further than needed, also in a preview grid. */
  minimal?: boolean
}

export const widthOf = (element: Element): number => element.getBoundingClientRect().width

/** The `scrollLeft` at which a horizontal strip shows its child; nothing when it does already. */
export function stripRevealOffset(strip: HTMLElement, child: Element, options: RevealOptions = {}): number | undefined {
  const { scrollLeft, clientWidth } = strip
  const left = child.getBoundingClientRect().left - strip.getBoundingClientRect().left + scrollLeft
  const right = left + widthOf(child)
  const isClippedLeft = left < scrollLeft - tolerancePx
  if (!isClippedLeft && right <= scrollLeft + clientWidth + tolerancePx) return undefined
  if (!options.minimal && strip.dataset.previewGrid !== undefined) {
    return Math.floor((left + right) / 2 / widthOf(strip)) * widthOf(strip)
  }
  return isClippedLeft ? left : right - clientWidth
}

export function revealInStrip(strip: HTMLElement, child: Element, options?: RevealOptions): void {
  const offset = stripRevealOffset(strip, child, options)
  if (offset !== undefined) strip.scrollLeft = offset
}

/** Whether scrolling could show the child whole, and has not. @uncalled */
export const isClippedInStrip = (strip: HTMLElement, child: Element): boolean =>
  stripRevealOffset(strip, child, { minimal: true }) !== undefined && widthOf(child) < strip.clientWidth
