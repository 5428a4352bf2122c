import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './frame.module.css'

/** Stands for a page whose code is on its way, inside the frame. */
export function PagePending() {
  const t = useTranslation()
  return (
    <div className={styles.pending}>
      <LoadingStatus label={t('common.loading')} />
    </div>
  )
}
