import { useLayoutEffect } from 'react'

/** The dashboard's own panes keep their looks. */
const dashboardDock = '.dockspace-dashboard'

/** Marks the card around an element, for as long as the element wants it. */
export function usePaneCardAttribute(element: Element | null, attribute: string, isEnabled: boolean): void {
  useLayoutEffect(() => {
    const card = isEnabled ? element?.closest('[data-slot="pane-card"]') : undefined
    if (!card || card.closest(dashboardDock) || card.querySelector(dashboardDock)) return undefined
    card.setAttribute(attribute, '')
    return () => card.removeAttribute(attribute)
  }, [element, attribute, isEnabled])
}
