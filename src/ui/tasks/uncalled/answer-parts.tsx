import { ChevronLeft, ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '#ui/components/sheet/phone.module.css'

interface AnswerPagerProps {
  /** From 0. */
  index: number
  count: number
  /** Absent at the ends. */
  onPrevious?: (() => void) | undefined
  onNext?: (() => void) | undefined
}

/** Leads through what waits for an answer, one at a time. */
export function AnswerPager({ index, count, onPrevious, onNext }: AnswerPagerProps) {
  const t = useTranslation()
  return (
    <div className={styles.pager}>
      <IconButton label={t('answerSheet.pager.previous')} disabled={!onPrevious} onClick={onPrevious}>
        <ChevronLeft aria-hidden />
      </IconButton>
      {t('approvals.pager.position', { index: index + 1, count })}
      <IconButton label={t('answerSheet.pager.next')} disabled={!onNext} onClick={onNext}>
        <ChevronRight aria-hidden />
      </IconButton>
    </div>
  )
}

/** What is too long for the screen scrolls by itself, for the keyboard too. */
export const ScrollRegion = ({ label, children }: { label: string; children: ReactNode }) => (
  <section
    aria-label={label}
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- only what has the focus scrolls by keys
    tabIndex={0}
    className={styles.scrollRegion}
  >
    {children}
  </section>
)
