/*
 * Two translated notices for a transcript, which share one layout. Their icons are hidden from
 * assistive technology, since the text beside them says everything. Neither keeps state, so
 * whoever renders them decides when they appear.
 */
import { History, TriangleAlert } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './banners.module.css'

/** Stands above a part of the older history, and leads back to the live conversation. */
export function AnchoredViewBanner({ onLeave }: { onLeave: () => void }) {
  const t = useTranslation()
  return (
    <div className={styles.banner}>
      <History aria-hidden className={iconClass('sm', styles.icon)} />
      <span className={styles.text}>{t('chat.anchored.label')}</span>
      <Button variant="quiet" size="xs" onClick={onLeave}>
        {t('chat.anchored.jumpToLatest')}
      </Button>
    </div>
  )
}

/**
 * Only informs: it takes no callback and offers no action.
 */
export function TranscriptTruncatedBanner() {
  const t = useTranslation()
  return (
    <div className={styles.banner}>
      <TriangleAlert aria-hidden className={iconClass('sm', styles.icon)} />
      {t('chat.transcriptTruncated')}
    </div>
  )
}
