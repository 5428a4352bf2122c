import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './edits.module.css'
import type { KeptEdit } from './kept-edits.ts'

interface KeptEditBarProps {
  edit: KeptEdit
  onResume: () => void
  onDiscard: () => void
}

/** Offers what somebody typed into a file before it left its view. */
export function KeptEditBar({ edit, onResume, onDiscard }: KeptEditBarProps) {
  const t = useTranslation()
  return (
    <div role="status" className={styles.bar}>
      <span aria-hidden className={styles.dot} />
      <span className={styles.text}>
        {t('fileViewer.draftKept')} · {edit.path}
      </span>
      <Button variant="ghost" size="xs" onClick={onDiscard}>
        {t('fileViewer.draftDiscard')}
      </Button>
      <Button size="xs" onClick={onResume}>
        {t('fileViewer.draftRestore')}
      </Button>
    </div>
  )
}
