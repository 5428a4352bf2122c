/*
 * Draws a context menu whose trigger comes from the caller, among `children`, so that only the
 * content is made here. The menu library and the entries' `closeMenu` change the open state
 * through the same setter, and the caller's `onOpenChange` hears of both.
 */
import type { ReactNode } from 'react'
import { ContextMenu, ContextMenuContent } from '#ui/components/menus/context-menu.tsx'
import type { MenuSection } from '../menu-section.ts'
import { contextMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { MenuBody } from './render-menu-sections.tsx'
import { useReportedOpen, type MenuOpenCallbacks } from './reported-open.ts'

interface ExternalTriggerContextMenuProps extends MenuOpenCallbacks {
  sections: readonly MenuSection[]
  /** The element that holds the menu's `ContextMenuTrigger`. */
  children: ReactNode
}

export function ExternalTriggerContextMenu(props: ExternalTriggerContextMenuProps) {
  const { sections, onOpenChange, onCloseAutoFocus, children } = props
  // With `undefined` the hook keeps its own state, which starts closed: the caller can listen, but
  // can't hold the menu open.
  const [isOpen, setOpen] = useReportedOpen(undefined, onOpenChange)
  return (
    <ContextMenu open={isOpen} onOpenChange={setOpen}>
      {children}
      <ContextMenuContent onCloseAutoFocus={onCloseAutoFocus}>
        <MenuBody sections={sections} parts={contextMenuParts} closeMenu={() => setOpen(false)} />
      </ContextMenuContent>
    </ContextMenu>
  )
}
