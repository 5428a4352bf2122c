import { Check, CircleAlert } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass } from '../primitives/icons/icon-class.ts'
import { Spinner } from '../primitives/status/spinner.tsx'
import { VisuallyHidden } from '../primitives/visually-hidden.tsx'
import styles from './save-indicator.module.css'
import type { SaveStatus } from './save-status-store.ts'

export interface SaveIndicatorProps {
  status: SaveStatus
  /** What is saved. It is only read out: whoever sees the indicator sees the control beside it. */
  label?: string | undefined
  showSaved?: boolean
  className?: string
}

/** Stays in the page while it is empty: a live region that comes with its text is not read out. */
export function SaveIndicator({ status, label, showSaved = true, className }: SaveIndicatorProps) {
  const t = useTranslation()
  const progress = (state: 'saving' | 'saved') => (
    <>
      <span aria-hidden={Boolean(label)}>{t(`saveStatus.${state}`)}</span>
      {label && <VisuallyHidden>{t(`saveStatus.${state}Label`, { label })}</VisuallyHidden>}
    </>
  )
  return (
    <span
      data-slot="save-indicator"
      data-state={status.state}
      role="status"
      className={mergeClassNames(styles.indicator, className)}
    >
      {status.state === 'saving' && (
        <>
          <Spinner size="sm" />
          {progress('saving')}
        </>
      )}
      {status.state === 'saved' && showSaved && (
        <>
          <Check aria-hidden className={iconClass('sm')} />
          {progress('saved')}
        </>
      )}
      {status.state === 'failed' && (
        <>
          <CircleAlert aria-hidden className={iconClass('sm')} />
          {status.error ? t('saveStatus.failedReason', { reason: status.error }) : t('saveStatus.failed')}
        </>
      )}
    </span>
  )
}
