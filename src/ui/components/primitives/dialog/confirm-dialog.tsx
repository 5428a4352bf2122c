import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
  type DialogContentProps,
} from './dialog.tsx'

export interface ConfirmDialogProps extends Pick<DialogContentProps, 'showsOverCovers' | 'onCloseAutoFocus'> {
  open: boolean
  title: string
  description?: ReactNode
  /** What the person decides along with it. */
  children?: ReactNode
  /** What is lost. */
  warning?: ReactNode
  confirmLabel: string
  cancelLabel?: string
  /** What is confirmed can't be taken back. */
  destructive?: boolean
  /** What was confirmed is under way; the dialog stays until it is done. */
  pending?: boolean
  onConfirm: () => void
  /** However the dialog is closed. */
  onClose: () => void
}

/** Asks before something that is hard to take back. */
export function ConfirmDialog({
  open,
  title,
  description,
  children,
  warning,
  confirmLabel,
  cancelLabel,
  destructive = false,
  pending = false,
  showsOverCovers = false,
  onCloseAutoFocus,
  onConfirm,
  onClose,
}: ConfirmDialogProps) {
  const t = useTranslation()
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent
        showCloseButton={false}
        showsOverCovers={showsOverCovers}
        onCloseAutoFocus={onCloseAutoFocus}
        role="alertdialog"
        {...(!description && { 'aria-describedby': undefined })}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        {children}
        {warning && <DialogWarning>{warning}</DialogWarning>}
        <DialogFooter>
          <Button onClick={onClose}>{cancelLabel ?? t('common.cancel')}</Button>
          <Button variant={destructive ? 'destructive' : 'primary'} loading={pending} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
