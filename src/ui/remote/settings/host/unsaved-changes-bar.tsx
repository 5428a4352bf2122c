/*
 * Shows the note and the buttons to discard or save while a form has unsaved edits, and nothing
 * otherwise. Save is a submit button without a click handler, so the bar must stand inside the
 * form whose onSubmit does the saving.
 */
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../remote-settings.module.css'

interface UnsavedChangesBarProps {
  dirty: boolean
  /** The edits are complete. Saving sends the form around. */
  canSave: boolean
  /**
   * Blocks discarding too, so that edits can't be dropped while they are being stored.
   */
  isSaving: boolean
  note?: string
  onDiscard: () => void
}

export function UnsavedChangesBar({ dirty, canSave, isSaving, note, onDiscard }: UnsavedChangesBarProps) {
  const t = useTranslation()
  if (!dirty) return null
  return (
    <div className={styles.unsavedBar}>
      {note && <p>{note}</p>}
      <Button size="sm" disabled={isSaving} onClick={onDiscard}>
        {t('remote.connectionFields.discard')}
      </Button>
      <Button type="submit" size="sm" variant="primary" disabled={!canSave} loading={isSaving}>
        {t('common.save')}
      </Button>
    </div>
  )
}
