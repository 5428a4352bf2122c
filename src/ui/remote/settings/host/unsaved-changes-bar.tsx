import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../remote-settings.module.css'

interface UnsavedChangesBarProps {
  dirty: boolean
  /** The edits are complete. */
  canSave: boolean
  isSaving: boolean
  note?: string
  onSave: () => void
  onDiscard: () => void
}

export function UnsavedChangesBar({ dirty, canSave, isSaving, note, onSave, onDiscard }: UnsavedChangesBarProps) {
  const t = useTranslation()
  if (!dirty) return null
  return (
    <div className={styles.unsavedBar}>
      {note && <p>{note}</p>}
      <Button size="sm" disabled={isSaving} onClick={onDiscard}>
        {t('remote.connectionFields.discard')}
      </Button>
      <Button size="sm" variant="primary" disabled={!canSave} loading={isSaving} onClick={onSave}>
        {t('common.save')}
      </Button>
    </div>
  )
}
