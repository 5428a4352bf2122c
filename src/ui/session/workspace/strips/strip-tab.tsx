import { X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './strip-tab.module.css'

interface StripTabProps extends ComponentProps<'div'> {
  active: boolean
  surface?: string | undefined
}

export const StripTab = ({ active, surface, className, style, ...props }: StripTabProps) => (
  <div
    {...props}
    data-state={active ? 'active' : 'inactive'}
    className={mergeClassNames(styles.tab, className)}
    style={{ ...style, ...(active && surface && { '--strip-tab-surface': surface }) }}
  />
)

interface TabCloseButtonProps {
  onClose: () => void
  label?: string
  kind?: 'tab' | 'pane'
  glyph?: IconComponent
  disabled?: boolean
}

interface TabCloseMarkProps {
  onClose: () => void
  disabled: boolean | undefined
}

/** A close mark for the pointer. Screen readers can't reach elements inside of a tab; there, Delete closes it. */
export function TabCloseMark({ onClose, disabled }: TabCloseMarkProps) {
  const t = useTranslation()
  return (
    <span
      aria-hidden
      title={t('taskDetail.action.closeTab')}
      data-disabled={disabled || undefined}
      className={mergeClassNames(styles.close, styles.mark)}
      // The tab would take the press, and be chosen or dragged.
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        if (!disabled) onClose()
      }}
    >
      <X className={styles.glyph} />
    </span>
  )
}

/** A close button outside of the tab order, because tabs are closed with a key of their own. */
export function TabCloseButton({ onClose, label, kind = 'tab', glyph: Glyph = X, disabled }: TabCloseButtonProps) {
  const t = useTranslation()
  const name = label ?? t(kind === 'tab' ? 'taskDetail.action.closeTab' : 'taskDetail.action.closePanel')
  return (
    <IconButton
      label={name}
      size="xs"
      tabIndex={kind === 'tab' ? -1 : 0}
      disabled={disabled}
      className={styles.close}
      // The tab would take the press, and be chosen or dragged.
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onClose()
      }}
    >
      <Glyph className={styles.glyph} />
    </IconButton>
  )
}
