/*
 * Connects the plain list in `TaskRail` to a task's actions, item menu and dialog. The list
 * reports which item its menu is about, and that item is looked up again among the current rows
 * before the menu is built from it. Choosing an open entry in the menu goes out through the same
 * `onOpen` as pressing a row.
 */
import { useState } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openEntries } from '#ui/work/menus/sections/open-entries.ts'
import { railRowAction } from '../items/rail-row-action.tsx'
import { useItemMenu } from '../items/use-item-menu.tsx'
import { selectionKey, type OpenMode, type TaskSelection } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'
import { selectionOfItem, type RailItem, type RailRow, type RailSection } from './rail-sections.ts'
import { TaskRail } from './task-rail.tsx'

interface RailContentsProps {
  page: TaskPage
  sections: readonly RailSection[]
  shownKeys: ReadonlySet<string>
  /** The page has room for two things side by side. */
  canSplit: boolean
  onOpen: (selection: TaskSelection, mode: OpenMode) => void
  onAdd: (kind: RailRow['kind'], row: HTMLElement) => void
}

/** The rows of a task with their actions and menus. */
export function RailContents({ page, sections, shownKeys, canSplit, onOpen, onAdd }: RailContentsProps) {
  const t = useTranslation()
  const [chosen, setMenuItem] = useState<RailItem>()
  // Rows that add something carry no item and vanish here, so the menu can't be about them. If the
  // chosen item is gone, the first one stands in; with no items, `openItem` does nothing.
  const items = sections.flatMap(({ rows }) => rows.flatMap(({ item }) => item ?? []))
  // The menu tells of the item as it is now.
  const menuItem = items.find((item) => chosen && keyOf(item) === keyOf(chosen)) ?? items[0]
  const openItem = (mode: OpenMode) => menuItem && onOpen(selectionOfItem(menuItem), mode)
  const menu = useItemMenu(page, menuItem, openEntries(t, { onOpen: openItem, canSplit }))
  return (
    <>
      <TaskRail
        sections={sections}
        shownKeys={shownKeys}
        activeKey={page.tabs.activeKey()}
        onOpen={onOpen}
        onOpenMany={canSplit ? page.tabs.openMany : undefined}
        onAdd={onAdd}
        actionOf={({ item }) => item && railRowAction(t, item, page.itemActions)}
        menu={menu.sections}
        onMenuItem={setMenuItem}
      />
      {menu.dialog}
    </>
  )
}

/**
 * Compares items by selection, since a refreshed item may be another object for the same thing.
 */
const keyOf = (item: RailItem) => selectionKey(selectionOfItem(item))
