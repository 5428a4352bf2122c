import { Pencil, Pin, PinOff } from 'lucide-react'
import { useRef, type ComponentType, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react'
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
  /** Leads to where the item can be changed, and closes the menu. */
  edit?: { label: string; onSelect: () => void }
}

/** Between an item and the controls at its end, which take the keys that the menu would take. */
function stepThrough(event: KeyboardEvent<HTMLElement>): void {
  const row = event.currentTarget.closest<HTMLElement>('[role="menuitem"]')
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
  if (!row || !step) return
  const stops = [row, ...row.querySelectorAll('button')]
  stops[stops.indexOf(event.currentTarget) + step]?.focus()
}

const inMenuRow = {
  size: 'xs',
  tabIndex: -1,
  className: styles.pin,
  onPointerDown: (event: PointerEvent) => event.stopPropagation(),
  onPointerUp: (event: PointerEvent) => event.stopPropagation(),
  onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // The menu would take the item, or close.
    if (event.key !== 'Escape') event.stopPropagation()
    stepThrough(event)
  },
} as const

/** An item that can be made the default of its menu. The right arrow leads to the controls at its end. */
export function PinnableItem(props: PinnableItemProps) {
  const { Item, icon: Icon, children, onSelect, isPinned, pinnedDescription, pinLabel, unpinLabel, edit } = props
  const isEdit = useRef(false)
  return (
    <Item
      aria-description={isPinned ? pinnedDescription : undefined}
      onSelect={() => {
        if (isEdit.current) edit?.onSelect()
        else onSelect()
        isEdit.current = false
      }}
      onKeyDown={(event) => {
        if (event.key !== 'ArrowRight') return
        event.preventDefault()
        stepThrough(event)
      }}
    >
      <Icon aria-hidden className={iconClass()} />
      <span className={styles.name}>{children}</span>
      <IconButton
        {...inMenuRow}
        data-pinned={isPinned}
        label={isPinned ? unpinLabel : pinLabel}
        onClick={(event) => {
          event.stopPropagation()
          if (isPinned) props.onUnpin()
          else props.onPin()
        }}
      >
        {isPinned ? <PinOff /> : <Pin />}
      </IconButton>
      {edit && (
        <IconButton
          {...inMenuRow}
          data-pinned={false}
          label={edit.label}
          // The click goes on to the item, which closes the menu.
          onClick={() => {
            isEdit.current = true
          }}
        >
          <Pencil />
        </IconButton>
      )}
    </Item>
  )
}
