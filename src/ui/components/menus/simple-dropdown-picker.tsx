/*
 * Draws a menu in which one of a list of items is chosen, opened by an element that the caller
 * passes in. The choice is held by the caller: `value` marks the chosen item, and a selection is
 * only reported, so the mark moves once the caller passes the new value.
 */
import type { ReactElement } from 'react'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'
import { PickerItemText } from './picker.tsx'
import styles from './simple-dropdown-picker.module.css'

export interface PickerItem<Value extends string> {
  /**
   * Also the React key of its row, so no two items may share one.
   */
  value: Value
  name: string
  /**
   * Gives way to `disabledReason` where both are given. Only undefined counts as no reason: an
   * empty one disables the item too.
   */
  description?: string | undefined
  Icon?: IconComponent | undefined
  /** Why it can't be chosen. */
  disabledReason?: string | undefined
}

export interface SimpleDropdownPickerProps<Value extends string> {
  /** What is being chosen: the heading of the menu. */
  label: string
  items: readonly PickerItem<Value>[]
  /**
   * While it is undefined the group is still given a string, so that it stays controlled.
   */
  value: Value | undefined
  /**
   * Called for the item that is chosen already as well, since nothing here compares it with
   * `value`.
   */
  onValueChange: (value: Value) => void
  side?: 'top' | 'bottom'
  /** The button that opens it. */
  children: ReactElement
}

/** One of a few things. Many, or such that are searched, go in a `PickerMenuContent`. */
export function SimpleDropdownPicker<Value extends string>({
  label,
  items,
  value,
  onValueChange,
  side = 'bottom',
  children,
}: SimpleDropdownPickerProps<Value>) {
  // The visible label is hidden from screen readers because the group has the same text as its
  // name, which would otherwise be read twice.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      <DropdownMenuContent side={side} className={styles.menu}>
        <DropdownMenuLabel aria-hidden>{label}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={label} value={value ?? ''}>
          {items.map(({ value: own, name, description, Icon, disabledReason }) => (
            <DropdownMenuRadioItem
              key={own}
              value={own}
              textValue={name}
              disabled={disabledReason !== undefined}
              indicatorSide="right"
              onSelect={() => onValueChange(own)}
            >
              {Icon && <Icon className={iconClass(undefined, styles.icon)} />}
              <PickerItemText name={name} description={disabledReason ?? description} />
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
