/*
 * Draws two strips about the state of a shown file: one says that it has changed and can switch to
 * the changes, the other says how much of it is loaded and offers the rest. Neither keeps state of
 * its own; the parent passes the flags and handles the clicks.
 */
import { Info } from 'lucide-react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import styles from './viewer.module.css'

interface UpdatedBannerProps {
  /** Who changed the file, when that is known. */
  title?: string | undefined
  showsChanges: boolean
  /**
   * Only needed for the way to the changes. While they are shown, the button back to the file
   * stays even if this is false.
   */
  canCompare: boolean
  onToggle: () => void
}

/** The file has changed since the person began to look at it. */
export function UpdatedBanner({ title, showsChanges, canCompare, onToggle }: UpdatedBannerProps) {
  const t = useTranslation()
  return (
    <div role="status" className={mergeClassNames(styles.banner, styles.notice)}>
      <Info aria-hidden />
      <span>{title === undefined ? t('fileViewer.updated') : t('fileViewer.updatedBy', { title })}</span>
      {(showsChanges || canCompare) && (
        <Button variant="outline" size="xs" onClick={onToggle}>
          {t(showsChanges ? 'fileViewer.backToFile' : 'fileViewer.showChanges')}
        </Button>
      )}
    </div>
  )
}

interface PartialBarProps {
  loadedBytes: number
  totalBytes: number
  /**
   * Disables the button while the rest loads, so a second click can't ask for it again.
   */
  isLoading: boolean
  onLoadRest: () => void
}

export function PartialBar({ loadedBytes, totalBytes, isLoading, onLoadRest }: PartialBarProps) {
  const t = useTranslation()
  return (
    <div className={styles.banner}>
      <Info aria-hidden />
      <span>{t('fileViewer.partial', { shown: byteSize(t, loadedBytes), total: byteSize(t, totalBytes) })}</span>
      <Button variant="outline" size="xs" disabled={isLoading} aria-busy={isLoading} onClick={onLoadRest}>
        {t(isLoading ? 'fileViewer.loadingRest' : 'fileViewer.loadRest')}
      </Button>
    </div>
  )
}
