import { useEffect, useMemo, useState } from 'react'

const hoverDelayMs = 250

export interface HoverIntent<Item> {
  openItem: Item | null
  /** The pointer rests on the item. */
  enter: (item: Item) => void
  leave: () => void
  setOpen: (item: Item, open: boolean) => void
  close: () => void
  /** Whatever was about to happen doesn't. */
  cancel: () => void
  /** The open item was opened by the pointer alone. @uncalled */
  isHoverOpen: () => boolean
  /** The person goes on in what is open, which is no longer the pointer's. @uncalled */
  claimFocus: () => void
}

/** Opens the details of one item at a time, once the pointer has rested on it. */
export function useHoverIntent<Item>(): HoverIntent<Item> {
  const [openItem, setOpenItem] = useState<Item | null>(null)
  const intent = useMemo(() => createHoverIntent(setOpenItem), [])
  useEffect(() => intent.cancel, [intent])
  return { openItem, ...intent }
}

function createHoverIntent<Item>(show: (item: Item | null) => void): Omit<HoverIntent<Item>, 'openItem'> {
  let open: Item | null = null
  let isByHover = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const cancel = () => clearTimeout(timer)
  function change(item: Item | null, byHover: boolean): void {
    open = item
    isByHover = byHover
    show(item)
  }
  function after(run: () => void): void {
    timer = setTimeout(run, hoverDelayMs)
  }
  return {
    cancel,
    enter(item) {
      cancel()
      if (open !== item) after(() => change(item, true))
    },
    leave() {
      cancel()
      if (open !== null) after(() => change(null, false))
    },
    setOpen(item, isOpen) {
      cancel()
      change(isOpen ? item : null, false)
    },
    close() {
      cancel()
      change(null, false)
    },
    isHoverOpen() {
      cancel()
      return open !== null && isByHover
    },
    claimFocus() {
      cancel()
      isByHover = false
    },
  }
}
