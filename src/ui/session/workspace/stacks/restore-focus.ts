import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'

const textField = 'textarea:not([disabled]), [role="textbox"][contenteditable="true"]'
const selectedTab = '[role="tab"][aria-selected="true"]'

const isDrawn = (element: HTMLElement) => element.getClientRects().length > 0

const findTextField = (container: HTMLElement): HTMLElement | undefined =>
  [...container.querySelectorAll<HTMLElement>(textField)].find(isDrawn)

/** Focuses the text field of a pane, a composer or a terminal. Other panes leave the focus where it is. */
export function focusTextFieldIn(container: HTMLElement | null): void {
  if (container) findTextField(container)?.focus({ preventScroll: true })
}

/** Focuses a pane after its content was replaced, unless the person has moved the focus meanwhile. */
export function restoreFocusInPane(container: HTMLElement, focusedBefore: Element | null, attempts: number): void {
  requestAnimationFrame(() => {
    if (!isFocusLost()) {
      const isUnmoved = document.activeElement === focusedBefore
      if (isUnmoved && attempts > 1) restoreFocusInPane(container, focusedBefore, attempts - 1)
      return
    }
    if (!container.isConnected) return
    const target = findTextField(container) ?? listFocusable(container)[0]
    if (target) return target.focus({ preventScroll: true })
    if (attempts > 1) return restoreFocusInPane(container, null, attempts - 1)
    container.querySelector<HTMLElement>(selectedTab)?.focus({ preventScroll: true })
  })
}
