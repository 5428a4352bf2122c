import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'

export const findAppShell = () => document.querySelector<HTMLElement>('[data-app-shell]')

export const findMainRegion = (element: Element) => element.closest<HTMLElement>('main, [role="main"]')

/** Whether the element has the focus now. */
export function tryFocus(element: HTMLElement | null | undefined): boolean {
  element?.focus({ preventScroll: true })
  return !!element && document.activeElement === element
}

/** Focuses a region itself, or else the first place in it that takes the focus. */
export function focusRegion(region: HTMLElement | null): void {
  if (region && !tryFocus(region)) tryFocus(listFocusable(region)[0])
}

/** For when something that held the focus has gone: gives it back near `element`, unless somebody has it. */
export function restoreShellFocus(element: HTMLElement | null | undefined): void {
  const { activeElement, body } = document
  if (activeElement && activeElement !== body) return
  if (element?.isConnected) {
    if (tryFocus(element)) return
    if (tryFocus(element.closest<HTMLElement>('[role="tab"]'))) return
    if (tryFocus(element.querySelector<HTMLElement>('button:not([disabled]), [tabindex="0"]'))) return
  }
  const main = element && findMainRegion(element)
  focusRegion(main?.isConnected ? main : findAppShell())
}
