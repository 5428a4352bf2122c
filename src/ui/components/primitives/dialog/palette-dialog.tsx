/*
 * Shows a command-palette panel without a close button; a press outside or Escape asks to close
 * it. Title and description are rendered only for screen readers, and the focus goes to the first
 * text field among the children.
 */
import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { VisuallyHidden } from '../visually-hidden.tsx'
import { Dialog, DialogContent, DialogDescription, DialogTitle, type DialogContentProps } from './dialog.tsx'
import styles from './dialog-shapes.module.css'

export interface PaletteDialogProps extends ComponentProps<typeof Dialog> {
  /** Only read out, like the description. */
  title: string
  description: string
  children: ReactNode
  contentClassName?: string
  onCloseAutoFocus?: DialogContentProps['onCloseAutoFocus']
}

/** A panel near the top of the window that is mostly a search field and a list. */
export function PaletteDialog({
  title,
  description,
  children,
  contentClassName,
  onCloseAutoFocus,
  ...props
}: PaletteDialogProps) {
  // `props` carries the open state to the root. The closing handler is spread in only when there
  // is one.
  return (
    <Dialog {...props}>
      <DialogContent
        showCloseButton={false}
        dismissOnInteractOutside
        className={mergeClassNames(styles.palette, contentClassName)}
        onOpenAutoFocus={focusSearchField}
        {...(onCloseAutoFocus && { onCloseAutoFocus })}
      >
        <VisuallyHidden>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </VisuallyHidden>
        {children}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Must run while the event is dispatched, since `currentTarget` is empty afterwards.
 */
function focusSearchField(event: Event): void {
  const content = event.currentTarget as HTMLElement
  // The first match in document order wins, so the search field must precede other inputs; without
  // one the panel itself is focused.
  const field = content.querySelector<HTMLElement>('input, textarea') ?? content
  event.preventDefault()
  field.focus()
}
