import type { ComponentProps, ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'

interface HeaderMenuButtonProps extends Omit<ComponentProps<typeof SectionedDropdownMenu>, 'trigger'> {
  label: string
  /** A secondary click on the button opens no menu of what stands around it. */
  ownsContextMenu?: boolean
  children: ReactNode
}

/** A small button of a header that opens a menu. */
export const HeaderMenuButton = ({ label, ownsContextMenu = false, children, ...menu }: HeaderMenuButtonProps) => (
  <SectionedDropdownMenu
    {...menu}
    trigger={
      <IconButton
        size="xs"
        label={label}
        onContextMenu={ownsContextMenu ? (event) => event.stopPropagation() : undefined}
      >
        {children}
      </IconButton>
    }
  />
)
