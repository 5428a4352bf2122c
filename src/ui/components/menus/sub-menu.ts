import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, type RefObject } from 'react'

/** What the root, the trigger and the content of a sub-menu are given. */
export interface DeferredMenuOpen {
  sub: { open: boolean; onOpenChange: (open: boolean) => void }
  trigger: {
    ref: RefObject<HTMLDivElement | null>
    onPointerMove: () => void
    onKeyDown: () => void
    onClick: () => void
  }
  content: { onEscapeKeyDown: (event: KeyboardEvent) => void }
  /** Closes the sub-menu alone and focuses its trigger. */
  close: () => void
}

/**
 * Lets Escape close a sub-menu alone. The focus then stands on the trigger, perhaps under the pointer that opened the
 * sub-menu: it stays closed until somebody moves, clicks or presses a key there.
 */
export function useDeferredMenuOpen(onOpenChange?: (open: boolean) => void, opensOnMount = false): DeferredMenuOpen {
  const [open, setOpen] = useState(false)
  const trigger = useRef<HTMLDivElement>(null)
  const hasReturnedFocus = useRef(false)
  const report = useEffectEvent((next: boolean) => onOpenChange?.(next))

  const changeOpen = useCallback((next: boolean) => {
    if (next && hasReturnedFocus.current) return
    setOpen(next)
  }, [])
  const isFirst = useRef(true)
  useEffect(() => {
    if (!isFirst.current) report(open)
    isFirst.current = false
  }, [open])

  useEffect(() => {
    if (!opensOnMount) return
    const frame = requestAnimationFrame(() => changeOpen(true))
    return () => cancelAnimationFrame(frame)
  }, [opensOnMount, changeOpen])

  return useMemo(() => {
    const close = () => {
      trigger.current?.focus()
      hasReturnedFocus.current = true
      changeOpen(false)
    }
    const forgetReturn = () => {
      hasReturnedFocus.current = false
    }
    return {
      sub: { open, onOpenChange: changeOpen },
      trigger: { ref: trigger, onPointerMove: forgetReturn, onKeyDown: forgetReturn, onClick: forgetReturn },
      content: {
        onEscapeKeyDown(event) {
          event.preventDefault()
          close()
        },
      },
      close,
    }
  }, [open, changeOpen])
}
