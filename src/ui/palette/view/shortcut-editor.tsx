/*
 * Shows a dialog in which one command's keys are recorded anew or reset. The command's row, the
 * overrides and any conflict come from the shortcuts hook, and the only state kept here is whether
 * a recording is under way. A recorded combination goes to the hook, and when that reports a
 * conflict, a further dialog lets the person take the keys or cancel. On closing, the focus
 * returns to the palette's input.
 */
import { useState } from 'react'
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
import { ConflictDialog } from '#ui/settings/shortcuts/conflict-dialog.tsx'
import { combosOf } from '#ui/settings/shortcuts/shortcut-changes.ts'
import { ResetShortcutButton, ShortcutCombos, ShortcutsSaveFailure } from '#ui/settings/shortcuts/shortcut-parts.tsx'
import { ShortcutRecorder } from '#ui/settings/shortcuts/shortcut-recorder.tsx'
import { useShortcuts } from '#ui/settings/shortcuts/use-shortcuts.ts'
import styles from './palette.module.css'
import { focusPaletteInput } from './row-menu.tsx'

interface ShortcutEditorProps {
  commandId: string
  /**
   * The dialog is open for as long as it is mounted, so the parent has to take the editor away
   * when this is called. Both the footer's button and a dismissal of the dialog lead here.
   */
  onClose: () => void
}

/** Gives one command other keys, without leaving the palette. */
export function ShortcutEditor({ commandId, onClose }: ShortcutEditorProps) {
  const t = useTranslation()
  // While this is true the recorder replaces the combos and their buttons, so a reset can't be
  // pressed in the middle of a recording.
  const [isRecording, setRecording] = useState(false)
  const { rows, overrides, isMac, isReady, record, reset, conflict, resolve, cancel } = useShortcuts()
  const row = rows.find(({ id }) => id === commandId)
  // A command without a row draws nothing. This return has to stay below the hooks, which React
  // needs in the same order on each render.
  if (!row) return null
  const label = t(row.label)
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent onCloseAutoFocus={focusPaletteInput}>
        <DialogHeader>
          <DialogTitle>{label}</DialogTitle>
          <DialogDescription>{t('palette.shortcut.description')}</DialogDescription>
        </DialogHeader>
        <div className={styles.shortcut}>
          {isRecording ? (
            <ShortcutRecorder
              label={label}
              isMac={isMac}
              onCancel={() => setRecording(false)}
              onLeave={() => setRecording(false)}
              onRecord={(combo) => {
                // Recording ends before the combo is handed over, so a conflict appears over the
                // ordinary view and not over a recorder that still listens.
                setRecording(false)
                record(row, combo)
              }}
            />
          ) : (
            <>
              <ShortcutCombos combos={combosOf(row, overrides)} id="palette-shortcut" />
              {row.id in overrides && <ResetShortcutButton label={label} onReset={() => reset(row)} />}
              <Button
                size="sm"
                disabled={!isReady}
                aria-describedby="palette-shortcut"
                onClick={() => setRecording(true)}
              >
                {t('settings.shortcuts.record')}
              </Button>
            </>
          )}
        </div>
        <ShortcutsSaveFailure />
        <DialogFooter>
          <Button variant="primary" onClick={onClose}>
            {t('common.close')}
          </Button>
        </DialogFooter>
        {conflict && <ConflictDialog conflict={conflict} isMac={isMac} onTake={resolve} onClose={cancel} />}
      </DialogContent>
    </Dialog>
  )
}
