import type { ComponentType, ReactNode } from 'react'
import { MenuItemTip } from '#ui/components/menus/menu-items.tsx'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import styles from '#ui/work/git/status.module.css'

interface SyncMenuItemProps {
  Item: ComponentType<MenuItemProps>
  icon: IconComponent
  label: string
  /** A second line. */
  hint?: string | undefined
  trailing?: ReactNode
  variant?: MenuItemProps['variant']
  /** The tip, which also describes the entry to those who don't see it. */
  tip?: string | undefined
  /** The entry stays in the menu, and does nothing now. */
  locked?: boolean
  /** The entry opens a dialog. */
  handsOffFocus?: boolean
  onSelect: () => void
}

export function SyncMenuItem(props: SyncMenuItemProps) {
  const { Item, icon: Icon, label, hint, trailing, variant = 'default', tip, locked = false, onSelect } = props
  return (
    <MenuItemTip tip={tip ?? null}>
      <Item
        variant={variant}
        handsOffFocus={!locked && (props.handsOffFocus ?? false)}
        aria-disabled={locked || undefined}
        aria-description={tip}
        className={locked ? styles.locked : undefined}
        onSelect={(event) => (locked ? event.preventDefault() : onSelect())}
      >
        <Icon aria-hidden className={iconClass()} />
        <span className={styles.entryText}>
          {label}
          {hint && <span className={styles.entryHint}>{hint}</span>}
        </span>
        {trailing}
      </Item>
    </MenuItemTip>
  )
}
