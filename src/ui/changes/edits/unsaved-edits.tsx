/*
 * Shows that edits are unsaved and holds back a step that would drop them until the person
 * decides. A caller hands its step to `leave`, which runs it at once when no edited file is
 * concerned, or else keeps it in state and opens a dialog. The dialog saves or discards through
 * the edit controller, closes, and runs the kept step only if every outcome is `saved`. The header
 * bar uses the same guard for its discard button, while its save button goes straight to the
 * controller.
 */
import { useState, type ReactNode } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { EditController } from './edit-controller.ts'
import styles from './edits.module.css'
import { useUnsavedEdits } from './use-edit-controller.ts'

/**
 * What has been typed and isn't on disk, with the way there and back; nothing without unsaved edits. It stands in a view's
 * header: the code stays where it is when somebody begins to type.
 */
export function UnsavedEditsBar({ edits }: { edits: EditController }) {
  const t = useTranslation()
  const unsaved = useUnsavedEdits(edits)
  // The discard button passes an empty step and no paths, so the dialog asks about all edited
  // files and nothing follows the answer.
  const { leave, dialog } = useUnsavedGuard(edits)
  // The hooks above have to run in each render, so this return comes after them. It takes the
  // dialog away too, since that is drawn inside the bar.
  if (unsaved.length === 0) return null
  const isOne = unsaved.length === 1
  // The tooltip has bare file names; the dialog lists the paths in full.
  const names = unsaved.map(({ path }) => baseName(path)).join(', ')
  return (
    <div role="status" className={styles.inHeader}>
      <span aria-hidden className={styles.dot} />
      <OptionalTooltip content={names}>
        <span className={styles.text}>{t('changesOverlay.unsavedStatus')}</span>
      </OptionalTooltip>
      <OptionalTooltip content={t(isOne ? 'changesOverlay.unsavedDiscardTip' : 'changesOverlay.unsavedDiscardFiles')}>
        <Button variant="ghost" size="xs" onClick={() => leave(() => {})}>
          {t('changesOverlay.unsavedDiscardButton')}
        </Button>
      </OptionalTooltip>
      <Button
        variant="primary"
        size="xs"
        loading={unsaved.some(({ isSaving }) => isSaving)}
        onClick={() => unsaved.forEach(({ itemId }) => void edits.saveItem(itemId))}
      >
        {t('changesOverlay.unsavedSaveButton')}
      </Button>
      {dialog}
    </div>
  )
}

export interface UnsavedGuard {
  /** Does it at once, or when the person has saved or discarded their edits of these files; without `paths`, of all. */
  leave: (step: () => void, paths?: readonly string[]) => void
  /**
   * Whoever calls `leave` must also render this. Without it a step that has to wait is kept, but
   * nobody is asked and it doesn't run.
   */
  dialog: ReactNode
}

/** Stands before each step that would drop unsaved edits. */
export function useUnsavedGuard(edits: EditController): UnsavedGuard {
  // The step lies in an object because React would call a bare function given to `setWaiting` as a
  // state updater.
  const [waiting, setWaiting] = useState<{ step: () => void; paths: readonly string[] }>()
  return {
    leave(step, paths) {
      // Read at the moment of the call and not taken from the last render, so edits typed since
      // then count.
      const edited = edits.editedItems().map(({ path }) => path)
      // With edits in `b` and `c`, and `paths` of `a` and `b`, only `b` is asked about; `c` stays
      // untouched.
      const dropped = paths ? edited.filter((path) => paths.includes(path)) : edited
      if (dropped.length === 0) step()
      else setWaiting({ step, paths: dropped })
    },
    dialog: waiting && <UnsavedEditsDialog {...waiting} edits={edits} onClose={() => setWaiting(undefined)} />,
  }
}

interface UnsavedEditsDialogProps {
  edits: EditController
  /**
   * Has at least one entry, as `leave` opens the dialog only for edited files.
   */
  paths: readonly string[]
  step: () => void
  /**
   * Forgets the waiting step without running it.
   */
  onClose: () => void
}

function UnsavedEditsDialog({ edits, paths, step, onClose }: UnsavedEditsDialogProps) {
  const t = useTranslation()
  const [isSaving, setSaving] = useState(false)
  // Ends the translation keys: one path gives `unsavedCloseTitleFile`, two give
  // `unsavedCloseTitleFiles`.
  const number = paths.length === 1 ? 'File' : 'Files'
  async function finish(action: 'accept' | 'reject') {
    // Only saving shows the spinner and disables the discard button.
    setSaving(action === 'accept')
    const outcomes = await edits.finishAll(action, paths)
    // Comes before the check, so the dialog closes after a failed save as well; the step is then
    // dropped with it.
    onClose()
    // What couldn't be saved stays, and a notice says why.
    if (outcomes.every((outcome) => outcome === 'saved')) step()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent showCloseButton={false} role="alertdialog">
        <DialogHeader>
          <DialogTitle>{t(`changesOverlay.unsavedCloseTitle${number}`)}</DialogTitle>
          <DialogDescription>
            {t('changesOverlay.unsavedCloseBodyPrefix')}
            <strong>{paths.join(', ')}</strong>
            {t('changesOverlay.unsavedCloseBodySuffix')}
          </DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant="destructive-outline" disabled={isSaving} onClick={() => void finish('reject')}>
            {t(`changesOverlay.unsavedDiscard${number}`)}
          </Button>
          <Button variant="primary" loading={isSaving} onClick={() => void finish('accept')}>
            {t(`changesOverlay.unsavedSave${number}`)}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
