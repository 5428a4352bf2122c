import { Undo2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-dialog.module.css'

/** In place of a list that has nothing in it. */
export const AddDialogEmptyState = ({ children, action }: { children: ReactNode; action?: ReactNode }) => (
  <div className={styles.empty}>
    <p>{children}</p>
    {action}
  </div>
)

/** What saving the dialog does with a row. */
export function PickBadge({ add = false }: { add?: boolean }) {
  const t = useTranslation()
  return (
    <span className={add ? styles.toAdd : styles.toRemove}>
      {t(add ? 'taskDetail.resources.picks.toAdd' : 'taskDetail.resources.picks.toRemove')}
    </span>
  )
}

interface RemoveToggleProps {
  name: string
  /** The item goes when the dialog is saved. */
  marked: boolean
  onChange: (marked: boolean) => void
}

/** Marks something that the task has for removal, and takes the mark back. */
export function RemoveToggle({ name, marked, onChange }: RemoveToggleProps) {
  const t = useTranslation()
  return (
    <IconButton
      size="xs"
      aria-pressed={marked}
      label={t(marked ? 'taskDetail.resources.picks.keep' : 'taskDetail.resources.picks.remove', { name })}
      onClick={() => onChange(!marked)}
    >
      {marked ? <Undo2 aria-hidden /> : <X aria-hidden />}
    </IconButton>
  )
}
