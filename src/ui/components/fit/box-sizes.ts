/** A computed length; 0 for `normal`, `auto` and the like. */
const pixels = (length: string): number => Number.parseFloat(length) || 0

export const renderedWidth = (element: Element): number => {
  const { width } = element.getBoundingClientRect()
  // While a dialog or a menu scales in, the rectangle is smaller than the layout.
  return element instanceof HTMLElement && Math.abs(element.offsetWidth - width) > 1 ? element.offsetWidth : width
}

/** Padding and borders, left and right. */
export function insetWidth(element: Element): number {
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = getComputedStyle(element)
  return pixels(paddingLeft) + pixels(paddingRight) + pixels(borderLeftWidth) + pixels(borderRightWidth)
}

export function marginWidth(element: Element): number {
  const { marginLeft, marginRight } = getComputedStyle(element)
  return pixels(marginLeft) + pixels(marginRight)
}

export const columnGap = (element: Element): number => pixels(getComputedStyle(element).columnGap)

export function findMaxWidth(element: Element): number | undefined {
  const { maxWidth } = getComputedStyle(element)
  return maxWidth.endsWith('px') ? pixels(maxWidth) : undefined
}

/** `12`, `12px` or `0.75rem`. */
export const parseLength = (text: string, rootFontSize: number): number =>
  pixels(text) * (text.endsWith('rem') ? rootFontSize : 1)

export const readRootFontSize = (): number => pixels(getComputedStyle(document.documentElement).fontSize) || 16
