/*
 * Shows the dialog that a guard needs when a departure is waiting for an answer. The guard's
 * `departure` opens it, and each button ends in `guard.answer`: true lets the departure go on,
 * false keeps the person on the subpage. Discarding answers true without saving, and closing the
 * dialog in another way counts as staying.
 */
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useSaveStatus } from '#ui/components/save-status/use-save-status.ts'
import { SaveIndicator } from '#ui/components/save-status/save-indicator.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { UnsavedGuard } from '#ui/components/settings/unsaved-guard.ts'

/** Asks what becomes of the edits of a subpage that is about to go. */
export function UnsavedConfirm({ guard }: { guard: UnsavedGuard }) {
  const t = useTranslation()
  // The departure goes on only after a save that succeeded. A save that answers false becomes an
  // error, so that the status can show it; no answer is given then, and the dialog stays open for
  // another choice.
  const { run, status } = useSaveStatus(async () => {
    if (await guard.save()) guard.answer(true)
    else throw new Error(t('settings.unsaved.incomplete'))
  })
  const isAsking = usePageValue(guard.departure) !== null
  // Where saving isn't possible, the save button is missing and the button for staying takes the
  // first focus instead.
  const canSave = guard.canSave()
  return (
    <Dialog open={isAsking} onOpenChange={(open) => !open && guard.answer(false)}>
      <DialogContent role="alertdialog" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('settings.unsaved.title')}</DialogTitle>
          <DialogDescription>{t('settings.unsaved.description')}</DialogDescription>
        </DialogHeader>
        <SaveIndicator status={status} showSaved={false} />
        <DialogFooter>
          <Button variant="ghost" onClick={() => guard.answer(true)}>
            {t('settings.unsaved.discard')}
          </Button>
          <Button autoFocus={!canSave} onClick={() => guard.answer(false)}>
            {t('settings.unsaved.stay')}
          </Button>
          {canSave && (
            <Button variant="primary" autoFocus loading={status.state === 'saving'} onClick={() => void run()}>
              {t('settings.unsaved.save')}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
