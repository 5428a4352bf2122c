/** No element has the focus: a redraw dropped it, and the person has not moved it anywhere. */
export const isFocusLost = (): boolean => document.activeElement === null || document.activeElement === document.body

/** Looks through shadow roots. */
export function findFocusedElement(): Element | null {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return focused
}
