import { useLayoutEffect } from 'react'

/** The panes of the dashboard, which look different and are left alone. */
const dashboardDock = '.dockspace-dashboard'

/** Sets an attribute on the card around an element, while `isEnabled`. */
export function usePaneCardAttribute(element: Element | null, attribute: string, isEnabled: boolean): void {
  useLayoutEffect(() => {
    const card = isEnabled ? element?.closest('[data-slot="pane-card"]') : undefined
    if (!card || card.closest(dashboardDock) || card.querySelector(dashboardDock)) return undefined
    card.setAttribute(attribute, '')
    return () => card.removeAttribute(attribute)
  }, [element, attribute, isEnabled])
}
