import { Pencil } from 'lucide-react'
import { useRef, type ComponentType, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react'
import { IconButton, PinToggle } from '../primitives/button/icon-button.tsx'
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
function stepThrough({ key, target }: KeyboardEvent<HTMLElement>): void {
  const row = target instanceof Element && target.closest<HTMLElement>('[role="menuitem"]')
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key]
  if (!row || !step) return
  const stops: Element[] = [row, ...row.querySelectorAll('button')]
  const next = stops[stops.indexOf(target) + step]
  if (next instanceof HTMLElement) next.focus()
}

/** Around the controls of an item. */
const inMenuRow = {
  role: 'presentation',
  className: styles.control,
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
      <span {...inMenuRow} data-pinned={isPinned}>
        <PinToggle
          isPinned={isPinned}
          onToggle={isPinned ? props.onUnpin : props.onPin}
          setLabel={pinLabel}
          unsetLabel={unpinLabel}
        />
      </span>
      {edit && (
        <span {...inMenuRow} data-pinned={false}>
          <IconButton
            size="xs"
            tabIndex={-1}
            label={edit.label}
            // The click goes on to the item, which closes the menu.
            onClick={() => {
              isEdit.current = true
            }}
          >
            <Pencil />
          </IconButton>
        </span>
      )}
    </Item>
  )
}
