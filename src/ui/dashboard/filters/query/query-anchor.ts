/** Where suggestions for a query stand: below the word that they are for, but never beside the field. */
export function queryAnchorRect(field: HTMLElement | null): DOMRect {
  if (!field) return new DOMRect()
  const { left, top, height } = field.getBoundingClientRect()
  const anchor = field.parentElement?.querySelector('[data-query-anchor]')
  const overlay = anchor?.closest('[data-search-overlay]')?.getBoundingClientRect()
  if (!anchor || !overlay?.width) return new DOMRect(left, top, 0, height)
  const x = Math.min(Math.max(anchor.getBoundingClientRect().left, overlay.left), overlay.right)
  return new DOMRect(x, top, 0, height)
}
