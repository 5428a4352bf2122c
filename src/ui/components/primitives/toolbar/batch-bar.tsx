import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../button/button.tsx'
import { mergeClassNames } from '../class-names.ts'
import styles from './toolbar.module.css'

export interface BatchBarProps {
  count: number
  /** Says what is selected; a change is read out. */
  label: string
  /** What can be done with it. */
  children: ReactNode
  onClear: () => void
  /** As wide as its place, and not floating above it. */
  strip?: boolean
  className?: string
}

export function BatchBar({ count, label, children, onClear, strip = false, className }: BatchBarProps) {
  const t = useTranslation()
  if (count === 0) return null
  return (
    <div
      role="region"
      aria-label={label}
      className={mergeClassNames(styles.batchBar, strip ? styles.strip : styles.floating, className)}
    >
      <span aria-live="polite">{label}</span>
      <div role="group">
        {children}
        <Button variant="ghost" size={strip ? 'sm' : 'md'} onClick={() => onClear()}>
          {t('primitives.batchBar.clear')}
        </Button>
      </div>
    </div>
  )
}
