/*
 * Shows a search field over a list in a dialog, and steers the focus: to the field on opening, to
 * a given row on closing, and between field and rows by arrow keys. The dialog's height is
 * observed and fed back as its minimum, so filtering the list doesn't make it jump.
 */
import { useCallback, useEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { moveFocusByArrow } from '../layers/focusable.ts'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from './dialog.tsx'
import styles from './dialog-shapes.module.css'

export interface ListDialogProps {
  open: boolean
  heading: string
  /** Gets the focus when the dialog closes. */
  rowRef: RefObject<HTMLElement | null>
  /** The search field. */
  inputRef: RefObject<HTMLElement | null>
  /**
   * Only asks: the dialog stays until the parent sets `open` to false.
   */
  onClose: () => void
  children: ReactNode
}

/** A search field over a list. It never shrinks while somebody filters. */
export function ListDialog({ open, heading, rowRef, inputRef, onClose, children }: ListDialogProps) {
  const [measure, tallest] = useGrowOnlyHeight()
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent
        ref={measure}
        dismissOnInteractOutside
        aria-describedby={undefined}
        className={styles.list}
        style={tallest === null ? undefined : { minHeight: `min(${tallest}px, 85dvh)` }}
        onOpenAutoFocus={(event) => {
          // Stops the toolkit from focusing the first control itself. Without a field, the panel
          // takes the focus, which keeps the keyboard inside.
          event.preventDefault()
          const field = inputRef.current ?? (event.currentTarget as HTMLElement)
          field.focus()
        }}
        onCloseAutoFocus={(event) => {
          // Otherwise the toolkit would move the focus after this handler.
          event.preventDefault()
          rowRef.current?.focus()
        }}
      >
        <DialogHeader>
          <DialogTitle>{heading}</DialogTitle>
        </DialogHeader>
        <ListDialogBody inputRef={inputRef}>{children}</ListDialogBody>
      </DialogContent>
    </Dialog>
  )
}

/** Up and down move between the field and the rows. */
export function ListDialogBody({ inputRef, children }: Pick<ListDialogProps, 'inputRef' | 'children'>) {
  // Lasts for one mounting of the body.
  const hasFocusedField = useRef(false)
  return (
    <div
      className={styles.listBody}
      onKeyDown={(event) => moveFocusByArrow(event.currentTarget, event, 'y')}
      onPointerMove={(event) => {
        // Only the first mouse move fetches the focus; later ones leave it where the arrow keys
        // put it. Touch and pen never do.
        if (hasFocusedField.current || event.pointerType !== 'mouse') return
        hasFocusedField.current = true
        inputRef.current?.focus({ preventScroll: true })
      }}
    >
      {children}
    </div>
  )
}

/** The greatest height that an element has had, in pixels; a new element starts anew. */
export function useGrowOnlyHeight(): [measure: (element: HTMLElement | null) => void, tallest: number | null] {
  const [element, setElement] = useState<HTMLElement | null>(null)
  const [record, setRecord] = useState<{ element: HTMLElement; height: number } | null>(null)

  // The observer also reports once when it starts, so the first height needs no resize.
  useEffect(() => {
    if (!element) return
    const observer = new ResizeObserver(() => {
      const height = element.offsetHeight
      // Heights of 400, 250 and 430 give 400, 400 and 430. Returning `current` spares a render.
      setRecord((current) => (current?.element === element && current.height >= height ? current : { element, height }))
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [element])

  const measure = useCallback((next: HTMLElement | null) => setElement(next), [])
  // A record of an earlier element counts as none.
  return [measure, record && record.element === element ? record.height : null]
}
