/** No element has the focus: a redraw dropped it, and the person has not moved it anywhere. */
export const isFocusLost = (): boolean => document.activeElement === null || document.activeElement === document.body

/** Looks through shadow roots. */
export function findFocusedElement(): Element | null {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return focused
}

// A picker has the role of a mere group.
const openLayer = [
  ...['menu', 'dialog', 'alertdialog', 'listbox'].map((role) => `[role="${role}"]`),
  '[data-slot="picker-menu-content"]',
]
  .map((layer) => `${layer}[data-state="open"]`)
  .join()

/** Whether a menu, a dialog, a tooltip or the like floats over the page. */
export const hasOpenLayer = (): boolean =>
  document.querySelector(
    '[data-radix-popper-content-wrapper] > :not([data-state="closed"]), [data-slot="dialog-overlay"][data-state="open"]',
  ) !== null

/**
 * Whether the person is in a menu or dialog that the element is no part of. A modal one hides all else, also in the moment
 * in which what had its focus is replaced.
 */
export function isBehindOpenLayer(element: Element): boolean {
  if (element.closest('[aria-hidden="true"], [inert]')) return true
  const layer = document.activeElement?.closest(openLayer)
  return layer != null && !layer.contains(element)
}
