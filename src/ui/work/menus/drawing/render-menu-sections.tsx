/*
 * Turns sections, which are plain data, into the elements of a menu, with `parts` deciding which
 * kind of menu that is. Entries that wait for git's state go to the deferred renderer, and the
 * rest to `PlainMenuEntry`, which switches on their type. A submenu that brings its own sections
 * leads back into `renderMenuSections`, so menus can nest.
 */
import { Fragment, type ReactNode } from 'react'
import { DisabledMenuItem } from '#ui/components/menus/menu-items.tsx'
import { CopyValueMenuItem } from '#ui/components/menus/action-items.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { isDeferredEntry, type DeferredEntry, type MenuEntry, type MenuSection } from '../menu-section.ts'
import { DeferredContent, renderWorktreeMenuEntry } from '../deferred/lazy-entries.tsx'
import { RefreshLinkMenuItem } from './host-items.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { MenuSubmenu } from './menu-submenu.tsx'

export interface MenuBodyProps {
  sections: readonly MenuSection[]
  parts: MenuParts
  /** Closes the menu that holds these entries. */
  closeMenu: () => void
}

/** Draws the sections of a menu. */
export function renderMenuSections({ sections, parts, closeMenu }: MenuBodyProps): ReactNode {
  // Empty sections go before the indexes are given out. If the first of three is empty, the second
  // gets index 0 and so no separator above it.
  return sections
    .filter(({ items }) => items.length > 0)
    .map(({ id, items }, index) => {
      // A section of deferred entries may turn out empty, so the first one that shows anything draws the separator.
      const isDeferred = index > 0 && items.every(isDeferredEntry)
      return (
        <Fragment key={id}>
          {index > 0 && !isDeferred && <parts.Separator />}
          {items.map((entry, place) =>
            isDeferredEntry(entry) ? (
              renderWorktreeMenuEntry(entry, parts, isDeferred && place === 0)
            ) : (
              <PlainMenuEntry key={entry.id} entry={entry} parts={parts} closeMenu={closeMenu} />
            ),
          )}
        </Fragment>
      )
    })
}

/** The same as a component, so that the entries are made only when the menu opens: a page has hundreds of menus. */
export const MenuBody = (props: MenuBodyProps) => renderMenuSections(props)

interface PlainMenuEntryProps extends Omit<MenuBodyProps, 'sections'> {
  /**
   * Without the deferred types, the switch below handles every type that is left, and needs no
   * default.
   */
  entry: Exclude<MenuEntry, { type: DeferredEntry['type'] }>
}

function PlainMenuEntry({ entry, parts, closeMenu }: PlainMenuEntryProps) {
  const { Item } = parts
  switch (entry.type) {
    case 'copy':
      return <CopyValueMenuItem Item={Item} item={entry} />
    case 'refresh-link':
      return <RefreshLinkMenuItem Item={Item} item={entry} closeMenu={closeMenu} />
    // Nested entries get the same `closeMenu` as their parents, so that one deep inside closes the
    // menu at the root and not just its own submenu.
    case 'submenu':
      return (
        <MenuSubmenu label={entry.label} icon={entry.icon} parts={parts}>
          {entry.content.kind === 'items' ? (
            renderMenuSections({ sections: entry.content.sections, parts, closeMenu })
          ) : (
            <DeferredContent content={entry.content} parts={parts} closeMenu={closeMenu} />
          )}
        </MenuSubmenu>
      )
    case 'action': {
      const { label, icon: Icon, variant, lockReason } = entry
      // A lock reason wins over `disabled`. `onSelect` isn't passed on here, so a locked entry has
      // nothing to run.
      if (lockReason) return <DisabledMenuItem {...{ Item, label, variant }} icon={Icon} reason={lockReason} />
      return (
        <Item
          variant={variant}
          disabled={entry.disabled}
          shortcut={entry.shortcut}
          handsOffFocus={entry.handsOffFocus}
          onSelect={entry.onSelect}
        >
          {Icon && <Icon aria-hidden className={iconClass()} />}
          {label}
        </Item>
      )
    }
  }
}
