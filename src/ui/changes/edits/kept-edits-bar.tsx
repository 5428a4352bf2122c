import { Button } from '#ui/components/primitives/button/button.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './edits.module.css'
import type { KeptEdit } from './kept-edits.ts'

interface KeptEditBarProps {
  edit: KeptEdit
  /** Null where the file can't be edited, or is gone: what was typed can still be copied. */
  onResume: (() => void) | null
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
      {onResume ? (
        <Button size="xs" onClick={onResume}>
          {t('fileViewer.draftRestore')}
        </Button>
      ) : (
        <CopyButton
          size="xs"
          text={edit.text}
          label={t('fileViewer.draftCopy')}
          copiedLabel={t('toast.copied')}
          announcement={t('toast.copied')}
        />
      )}
    </div>
  )
}
