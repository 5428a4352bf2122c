import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AddResourceDialogProps } from './dialog-input.ts'

/** Adds places, issues, pull requests, notes, links and files to a task, or to one that is still being written. */
export function AddResourceDialog({ onClose }: AddResourceDialogProps) {
  const t = useTranslation()
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('common.add')}</DialogTitle>
        </DialogHeader>
      </DialogContent>
    </Dialog>
  )
}
