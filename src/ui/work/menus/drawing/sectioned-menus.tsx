import { useRef, useState, type ReactElement } from 'react'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { attachCopyShortcut } from '../copying/copy-targets.ts'
import { findCopyShortcutAction } from '../copying/find-copy-action.ts'
import type { MenuSection } from '../menu-section.ts'
import { contextMenuParts, dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { MenuBody } from './render-menu-sections.tsx'
import { useReportedOpen, type MenuOpenCallbacks } from './reported-open.ts'

type Sections = readonly MenuSection[]

const hasEntries = (sections: Sections) => sections.some(({ items }) => items.length > 0)

interface SectionedContextMenuProps {
  sections: Sections
  /** Answers what gets the focus when the menu closes; gets the element on which it was opened. */
  focusReturn?: (openedOn: HTMLElement) => HTMLElement | null | undefined
  /** The element that the menu belongs to; gets whether the menu is open. */
  children: (isOpen: boolean) => ReactElement
}

/**
 * A menu that opens over an element with a secondary click. While the element has the focus, the copy shortcut copies
 * what the menu names for it.
 */
export function SectionedContextMenu({ sections, focusReturn, children }: SectionedContextMenuProps) {
  const [isOpen, setOpen] = useState(false)
  const openedOn = useRef<HTMLElement>(null)
  const findReturn = () => (openedOn.current && focusReturn?.(openedOn.current)) ?? null
  const copyAction = findCopyShortcutAction(sections)
  return (
    <ContextMenu open={isOpen} onOpenChange={setOpen}>
      <ContextMenuTrigger
        asChild
        disabled={!hasEntries(sections)}
        ref={(element) => (element && copyAction ? attachCopyShortcut(element, copyAction) : undefined)}
        onContextMenuCapture={({ target }) => {
          openedOn.current = target instanceof HTMLElement ? target : null
        }}
      >
        {children(isOpen)}
      </ContextMenuTrigger>
      <ContextMenuContent
        onCloseAutoFocus={(event) => {
          const target = findReturn()
          if (!target?.isConnected || !mayTakeFocus()) return
          event.preventDefault()
          target.focus({ preventScroll: true })
        }}
      >
        <MenuBody
          sections={sections}
          parts={{ ...contextMenuParts, opener: () => findReturn() ?? openedOn.current }}
          closeMenu={() => setOpen(false)}
        />
      </ContextMenuContent>
    </ContextMenu>
  )
}

/** Whoever clicked into another place meanwhile stays there. */
const mayTakeFocus = () => isFocusLost() || document.activeElement?.closest('[role="menu"]') != null

interface SectionedDropdownMenuProps extends MenuOpenCallbacks {
  sections: Sections
  trigger: ReactElement
  align?: 'start' | 'center' | 'end'
  /** The caller's word on whether the menu is open; the menu keeps its own without one. */
  open?: boolean | undefined
}

export function SectionedDropdownMenu(props: SectionedDropdownMenuProps) {
  const { sections, trigger, align = 'start', open, onOpenChange, onCloseAutoFocus } = props
  const [isOpen, setOpen] = useReportedOpen(open, onOpenChange)
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>{trigger}</DropdownMenuTrigger>
      <DropdownMenuContent align={align} onCloseAutoFocus={onCloseAutoFocus}>
        <MenuBody sections={sections} parts={dropdownMenuParts} closeMenu={() => setOpen(false)} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
