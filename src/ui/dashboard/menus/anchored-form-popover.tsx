import { useEffect, useEffectEvent, useMemo, type ReactNode, type SyntheticEvent } from 'react'
import { Popover, PopoverAnchor, PopoverContent } from '#ui/components/primitives/popover/popover.tsx'
import { isRowVisible } from '../lists/navigation/row-visibility.ts'
import styles from '#ui/components/menus/menu-labels.module.css'

const anchorSelector = '[data-stage-card], [data-own]'

/** The part of a row that a form belongs to. */
export const resolveAnchorElement = (element: Element): Element =>
  element.matches(anchorSelector) ? element : (element.querySelector(anchorSelector) ?? element)

interface LiveAnchor {
  getBoundingClientRect: () => DOMRect
  readonly contextElement: Element | undefined
}

/**
 * An element that may be drawn anew at any time. Once it is gone, its last place stays. With `x` the anchor is one spot of
 * its width.
 */
export function liveElementAnchor(find: () => Element | null, x?: number): LiveAnchor {
  let last = new DOMRect()
  return {
    getBoundingClientRect() {
      last = find()?.getBoundingClientRect() ?? last
      return x === undefined ? last : new DOMRect(x, last.top, 0, last.height)
    },
    get contextElement() {
      return find() ?? undefined
    },
  }
}

interface AnchoredFormPopoverProps {
  label: string
  /** Finds the row or heading that the form is about. */
  anchor: () => Element | null
  x?: number
  onClose: () => void
  /** The form. It takes the focus itself. */
  children: ReactNode
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** A short form at a row of a list. The list behind it hears nothing of what is done in it. */
export function AnchoredFormPopover({ label, anchor, x, onClose, children }: AnchoredFormPopoverProps) {
  const virtualRef = useMemo(() => {
    const find = () => {
      const element = anchor()
      return element && resolveAnchorElement(element)
    }
    return { current: liveElementAnchor(find, x) }
  }, [anchor, x])
  const closeUnseen = useEffectEvent(() => {
    const element = anchor()
    if (element && !isRowVisible(element)) onClose()
  })
  useEffect(() => {
    // Whoever scrolls the row away has turned elsewhere.
    const options = { capture: true, passive: true }
    const handle = () => closeUnseen()
    document.addEventListener('scroll', handle, options)
    return () => document.removeEventListener('scroll', handle, options)
  }, [])
  return (
    <Popover open onOpenChange={(open) => !open && onClose()}>
      <PopoverAnchor virtualRef={virtualRef} />
      <PopoverContent
        aria-label={label}
        className={styles.form}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onKeyDown={stop}
        onPointerDown={stop}
        onContextMenu={stop}
        onClick={stop}
      >
        {children}
      </PopoverContent>
    </Popover>
  )
}
