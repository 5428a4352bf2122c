import { useState } from 'react'

export interface MenuOpenCallbacks {
  onOpenChange?: ((isOpen: boolean) => void) | undefined
  onCloseAutoFocus?: ((event: Event) => void) | undefined
}

/** The menu's own state, unless an owner gives it; who listens hears of each change. */
export function useReportedOpen(given: boolean | undefined, onOpenChange: MenuOpenCallbacks['onOpenChange']) {
  const [own, setOwn] = useState(false)
  const setOpen = (isOpen: boolean) => {
    setOwn(isOpen)
    onOpenChange?.(isOpen)
  }
  return [given ?? own, setOpen] as const
}
