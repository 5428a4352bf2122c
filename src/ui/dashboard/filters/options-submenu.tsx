/*
 * Draws a menu row that opens a submenu around whatever children it gets. It keeps no state: the
 * caller works out `value`, and without one the row has no hint.
 */
import type { ReactNode } from 'react'
import { DropdownMenuSub, DropdownMenuSubContent, DropdownMenuSubTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { MenuRowLabel } from '#ui/components/menus/menu-labels.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'

interface OptionsSubmenuProps {
  icon?: IconComponent
  label: string
  /** What is chosen in it, shown behind the label. */
  value: string | undefined
  children: ReactNode
}

/**
 * `icon` is renamed because JSX takes a lower-case name for an HTML tag.
 */
export const OptionsSubmenu = ({ icon: Icon, label, value, children }: OptionsSubmenuProps) => (
  <DropdownMenuSub>
    <DropdownMenuSubTrigger>
      {Icon && <Icon aria-hidden />}
      <MenuRowLabel label={label} hint={value} />
    </DropdownMenuSubTrigger>
    <DropdownMenuSubContent>{children}</DropdownMenuSubContent>
  </DropdownMenuSub>
)
