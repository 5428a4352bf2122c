/*
 * Draws the previous and next buttons around the position of the shown request. It keeps no state:
 * the owner passes the index and the count, and moves the index in the callbacks.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { GhostInsetRow } from '#ui/components/primitives/toolbar/ghost-inset-row.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './approvals.module.css'

export interface Pager {
  /** The index of the shown request, from 0. */
  index: number
  /**
   * With 3 requests, index 0 disables the previous button and reads as position 1, and index 2
   * disables the next one. A count of 0 disables both.
   */
  count: number
  onPrevious: () => void
  onNext: () => void
}

export function ApprovalsPager({ pager, gutter = 2 }: { pager: Pager; gutter?: number }) {
  const t = useTranslation()
  const { index, count, onPrevious, onNext } = pager
  return (
    <GhostInsetRow bleed="end" gutter={gutter} className={styles.pager}>
      <IconButton
        size="xs"
        label={t('approvals.pager.previous')}
        data-pager="previous"
        disabled={index <= 0}
        onClick={onPrevious}
      >
        <ChevronLeft aria-hidden />
      </IconButton>
      <span className={styles.position}>{t('approvals.pager.position', { index: index + 1, count })}</span>
      <IconButton
        size="xs"
        label={t('approvals.pager.next')}
        data-pager="next"
        disabled={index >= count - 1}
        onClick={onNext}
      >
        <ChevronRight aria-hidden />
      </IconButton>
    </GhostInsetRow>
  )
}
