import { Pin, PinOff } from 'lucide-react'
import { useRef, type ComponentType, type ReactNode } from 'react'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import type { MenuItemProps } from './menu-parts.tsx'
import styles from './pinnable-item.module.css'

interface PinnableItemProps {
  Item: ComponentType<MenuItemProps>
  icon: IconComponent
  children: ReactNode
  onSelect: () => void
  isPinned: boolean
  /** Heard in place of the pin by who doesn't see it. */
  pinnedDescription: string
  pinLabel: string
  unpinLabel: string
  onPin: () => void
  onUnpin: () => void
}

/** An item that can be made the default of its menu. The right arrow leads to the pin at its end. */
export function PinnableItem(props: PinnableItemProps) {
  const { Item, icon: Icon, children, onSelect, isPinned, pinnedDescription, pinLabel, unpinLabel } = props
  const pin = useRef<HTMLButtonElement>(null)
  return (
    <Item
      aria-description={isPinned ? pinnedDescription : undefined}
      onSelect={onSelect}
      onKeyDown={(event) => {
        if (event.key !== 'ArrowRight') return
        event.preventDefault()
        pin.current?.focus()
      }}
    >
      <Icon aria-hidden className={iconClass()} />
      <span className={styles.name}>{children}</span>
      <IconButton
        ref={pin}
        size="xs"
        tabIndex={-1}
        className={styles.pin}
        data-pinned={isPinned}
        label={isPinned ? unpinLabel : pinLabel}
        onPointerDown={(event) => event.stopPropagation()}
        onPointerUp={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          // The menu would take the item, or close.
          if (event.key !== 'Escape') event.stopPropagation()
          if (event.key === 'ArrowLeft') event.currentTarget.closest<HTMLElement>('[role="menuitem"]')?.focus()
        }}
        onClick={(event) => {
          event.stopPropagation()
          if (isPinned) props.onUnpin()
          else props.onPin()
        }}
      >
        {isPinned ? <PinOff /> : <Pin />}
      </IconButton>
    </Item>
  )
}
