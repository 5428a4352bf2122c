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
  /** Answers which element gets the focus when the menu closes, given the element on which it was opened. */
  focusReturn?: (openedOn: HTMLElement) => HTMLElement | null | undefined
  /** Draws the element that the menu belongs to. */
  children: (isOpen: boolean) => ReactElement
}

/** A context menu. While its element has the focus, the copy shortcut runs the menu's entry with that shortcut. */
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

/** Whether the closing menu may move the focus: not when the person has clicked into another place. */
const mayTakeFocus = () => isFocusLost() || document.activeElement?.closest('[role="menu"]') != null

interface SectionedDropdownMenuProps extends MenuOpenCallbacks {
  sections: Sections
  trigger: ReactElement
  align?: 'start' | 'center' | 'end'
  /** Whether the menu is open, when the caller decides that. Without it, the menu keeps its own state. */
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
