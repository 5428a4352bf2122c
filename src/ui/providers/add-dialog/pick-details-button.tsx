/*
 * Renders a small button that opens the details of a pick and hands its own element to the caller,
 * so that they can be placed beside it.
 */
import { Eye } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-dialog.module.css'

interface PickDetailsButtonProps {
  name: string
  phone: boolean
  /** Gets the button, beside which the details can open. */
  onClick: (button: HTMLButtonElement) => void
}

export function PickDetailsButton({ name, phone, onClick }: PickDetailsButtonProps) {
  const t = useTranslation()
  // The visible text is the same in each row, so the label carries `name` to tell the buttons
  // apart.
  return (
    <Button
      variant="ghost"
      size="xs"
      aria-label={t('taskDetail.resources.picks.details', { name })}
      className={mergeClassNames(!phone && styles.onHover)}
      onClick={({ currentTarget }) => onClick(currentTarget)}
    >
      <Eye aria-hidden />
      {t('taskDetail.resources.picks.preview')}
    </Button>
  )
}
