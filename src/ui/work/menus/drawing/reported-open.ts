import { useState } from 'react'

export interface MenuOpenCallbacks {
  onOpenChange?: ((isOpen: boolean) => void) | undefined
  onCloseAutoFocus?: ((event: Event) => void) | undefined
}

/**
 * Whether a menu is open: as its owner says, or else by its own state. `onOpenChange` hears of each change in both
 * cases.
 */
export function useReportedOpen(given: boolean | undefined, onOpenChange: MenuOpenCallbacks['onOpenChange']) {
  const [own, setOwn] = useState(false)
  const setOpen = (isOpen: boolean) => {
    setOwn(isOpen)
    onOpenChange?.(isOpen)
  }
  return [given ?? own, setOpen] as const
}
