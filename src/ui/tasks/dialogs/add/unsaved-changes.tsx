/*
 * Asks what to do with picks that are not saved yet: save them, discard them, or go back to them.
 * It keeps no state of its own; the caller decides when it is open and acts on the three
 * callbacks. A close that the dialog reports through `onOpenChange` counts as `onKeep`, so only
 * the two buttons save or discard.
 */
import { useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PickCounts } from '#ui/providers/add-dialog/pick-changes.tsx'

interface UnsavedChangesConfirmProps {
  changes: PickCounts
  open: boolean
  /** The dialog stays as it is. */
  onKeep: () => void
  onDiscard: () => void
  onSave: () => void
}

export function UnsavedChangesConfirm({ changes, open, onKeep, onDiscard, onSave }: UnsavedChangesConfirmProps) {
  const t = useTranslation()
  const saveButton = useRef<HTMLButtonElement>(null)
  const { adds, removes } = changes
  // A count of zero adds no part: 2 adds and 0 removes name only the adds.
  const parts = [
    ...(adds > 0 ? [t('taskDetail.resources.changes.toAdd', { count: adds })] : []),
    ...(removes > 0 ? [t('taskDetail.resources.changes.toRemove', { count: removes })] : []),
  ]
  // Joins the parts by the rules of the language, so English gets an "and" between two. A single
  // part stands alone, and no parts give an empty text.
  const summary = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(parts)
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onKeep()}>
      <DialogContent
        role="alertdialog"
        onOpenAutoFocus={(event) => {
          // The dialog below would keep `autoFocus` from it, and the first button discards everything.
          event.preventDefault()
          saveButton.current?.focus()
        }}
      >
        <DialogHeader>
          <DialogTitle>{t('taskDetail.resources.changes.confirmTitle')}</DialogTitle>
          <DialogDescription>{t('taskDetail.resources.changes.confirmBody', { changes: summary })}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={onDiscard}>{t('taskDetail.resources.changes.discard')}</Button>
          <Button ref={saveButton} variant="primary" onClick={onSave}>
            {t('taskDetail.resources.changes.save')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
