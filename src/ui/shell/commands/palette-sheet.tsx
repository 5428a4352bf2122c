/*
 * Wraps the go-to palette in a sheet with a hidden title for screen readers. Focus handlers are
 * passed on only when asked for, so the sheet otherwise keeps its own behaviour.
 */
import type { ReactNode } from 'react'
import { DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { Sheet, SheetContent } from '#ui/components/sheet/sheet.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './palette-sheet.module.css'

interface PaletteSheetProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /** Only read out. */
  title?: string
  onCloseAutoFocus?: (event: Event) => void
  /** The list gets the focus, so that no keyboard comes up over it. */
  listFirst?: boolean
  children: ReactNode
}

/** Holds the go-to palette in the compact layout. */
export function PaletteSheet({ open, onOpenChange, title, onCloseAutoFocus, listFirst, children }: PaletteSheetProps) {
  const t = useTranslation()
  return (
    <Sheet open={open} onOpenChange={onOpenChange}>
      <SheetContent
        aria-describedby={undefined}
        height="85dvh"
        className={styles.sheet}
        {...(onCloseAutoFocus && { onCloseAutoFocus })}
        {...(listFirst && { onOpenAutoFocus: focusList })}
      >
        <VisuallyHidden>
          <DialogTitle>{title ?? t('goToFile.title')}</DialogTitle>
        </VisuallyHidden>
        {children}
      </SheetContent>
    </Sheet>
  )
}

/**
 * Runs as the sheet is about to place its opening focus. Preventing the default stops the sheet
 * from choosing an element itself. The focus then goes to the first listbox that has a `tabindex`,
 * or to the sheet if there is none, so it stays inside either way.
 */
function focusList(event: Event): void {
  const sheet = event.currentTarget as HTMLElement
  event.preventDefault()
  ;(sheet.querySelector<HTMLElement>('[role="listbox"][tabindex]') ?? sheet).focus()
}
