/*
 * Asks what should happen when newly chosen keys are taken. It names the clashing commands with
 * their keys, then either hands the conflict back through `onTake` or drops it through `onClose`.
 * It is open for as long as it is rendered, so the parent has to remove it after either answer.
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
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ShortcutConflict } from './use-shortcuts.ts'

interface ConflictDialogProps {
  conflict: ShortcutConflict
  isMac: boolean
  onTake: (conflict: ShortcutConflict) => void
  onClose: () => void
}

/** The keys already run something else: the person says who gets them. */
export function ConflictDialog({ conflict, isMac, onTake, onClose }: ConflictDialogProps) {
  const t = useTranslation()
  // The title shows the keys of the first clash, so `clashes` must not be empty.
  const { command, clashes } = conflict
  // A single fixed command among the clashes is enough to leave only the cancel button, because
  // its keys can't be taken away.
  const fixed = clashes.some((clash) => clash.command.fixed)
  const keys = (combo: string) =>
    comboKeycaps(combo, { isMac, t })
      .map(({ label }) => label)
      .join('+')
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent role="alertdialog" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('settings.shortcuts.conflict.title', { combo: keys(clashes[0]!.combo) })}</DialogTitle>
          <DialogDescription>
            {clashes.map((clash) => (
              <span key={clash.command.id} style={{ display: 'block' }}>
                {t('settings.shortcuts.conflict.clash', { combo: keys(clash.combo), label: t(clash.command.label) })}
              </span>
            ))}
          </DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          {!fixed && (
            <Button variant="primary" onClick={() => onTake(conflict)}>
              {t('settings.shortcuts.conflict.take', { label: t(command.label) })}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
