/*
 * Renders what is open of a task in one of two layouts: slots with a terminal drawer, or panes
 * with tabs. `tabsEnabled` picks the layout and also decides which commands are live, so that a
 * command acts on the layout that is on screen. Both layouts get their row and tab menus from
 * `controlsOf` and renaming from one `rename`. Tabs, rail items and menus find each other by the
 * string that `selectionKey` makes, so a key must be built that way to match.
 */
import { useState, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { markTerminalFocusIntent } from '#ui/session/terminal/parking/focus-intent.ts'
import { draftTabMenu, TabActionsMenuButton } from '#ui/session/workspace/strips/tab-menus.tsx'
import { usePageCommand, usePaneCommands, useSlotCommands } from './commands/use-workspace-commands.ts'
import { ItemMenuButton } from './items/item-menu-button.tsx'
import { renameItem, RenameKeyScope } from './items/rename-key-scope.tsx'
import { findArchivedSession, PaneTabMenu } from './items/tab-menu.tsx'
import { focusTab } from './layout/focus-tab.ts'
import type { UsedTaskTabs } from './layout/use-task-tabs.ts'
import { draftOfTab } from '#ui/work/tasks/preview-ids.ts'
import { selectionOfItem, type RailItem } from './rail/rail-sections.ts'
import { parseSelectionKey, selectionKey, type TaskSelection } from '#ui/work/tasks/selection.ts'
import { SlotWorkspace } from './slots/slot-workspace.tsx'
import { PaneWorkspace } from './tabs/pane-workspace.tsx'
import type { TaskPage } from './task-page.ts'

export interface WorkspaceProps {
  page: TaskPage
  used: UsedTaskTabs
  /** All that the rail lists. */
  items: readonly RailItem[]
  /** Asks before a draft is lost. */
  onCloseTab: (key: string) => void
  /** Asks beside the element in which place, if there are several. */
  onNewTerminal: (beside: HTMLElement | null) => void
  /** In place of the conversation while there is none. */
  empty: ReactNode
}

/** Terminals have their actions in their bar; files, notes and linked items name themselves with a menu. */
const hasOwnMenu = (item: RailItem): boolean =>
  'terminal' in item || ('resource' in item && item.resource.kind !== 'worktree' && item.resource.kind !== 'folder')

/** What is open of a task, in one of the two layouts. */
export function Workspace({ page, used, items, onCloseTab, onNewTerminal, empty }: WorkspaceProps) {
  const t = useTranslation()
  const { layout, tabsEnabled, slotTabs, paneTabs, shownSlots } = used
  const [isMaximized, setMaximized] = useState(false)
  // The rail is searched anew for each key, and undefined comes back for a tab that it doesn't
  // list. Callers must cope with that: `controlsOf` then shows no item menu, and `renameItem` and
  // `PaneTabMenu` are handed undefined.
  const itemOf = (key: string) => items.find((item) => selectionKey(selectionOfItem(item)) === key)

  const hasTerminals = layout.slots.terminal.tabs.length > 0
  // `layout` knows the terminals that are open, `shownSlots` those that are on screen. Both are
  // needed, as terminals can be open while the drawer is hidden.
  const isDrawerShown = shownSlots.terminal.tabs.length > 0
  // There are three outcomes: a drawer in view is hidden, a hidden one with terminals comes back
  // and becomes the active slot, and without a terminal a new one is asked for. With two open
  // terminals and a hidden drawer, for example, the second branch runs and no terminal is added.
  function toggleDrawer() {
    if (isDrawerShown) slotTabs.hideSlot('terminal')
    else if (hasTerminals) {
      // A key that doesn't parse to a terminal leaves no focus mark, but the drawer still opens.
      // The mark is set before `showSlot`, so that it is already there when the terminal appears.
      const shown = parseSelectionKey(layout.slots.terminal.activeKey ?? '')
      // What is typed next is a command for the shell, and no prompt.
      if (shown?.kind === 'terminal') markTerminalFocusIntent(shown.terminalId)
      slotTabs.showSlot('terminal')
      slotTabs.activateSlot('terminal')
    } else onNewTerminal(null)
  }
  // Both hooks run on each render, as React needs the same hooks in the same order. Their
  // `enabled` flags are exact opposites, so one layout's commands are off while the other's are
  // on.
  usePaneCommands({ tabs: paneTabs, state: layout.panes, enabled: tabsEnabled, onCloseTab })
  useSlotCommands({ tabs: slotTabs, focused: layout.focused, slots: layout.slots, enabled: !tabsEnabled })
  // The pane layout has no drawer to toggle, so the same command asks for a new terminal there,
  // even if others are open. Null means that the request comes from no element on the page.
  usePageCommand('toggle-terminal', tabsEnabled ? () => onNewTerminal(null) : toggleDrawer)
  /** Maximized, the terminals cover the prompt. What is typed next must not go there. */
  function maximizeDrawer(isWanted: boolean) {
    // Focus moves on the way back to normal size too, not just on maximizing. Without an active
    // terminal key it stays where it was.
    setMaximized(isWanted)
    const { activeKey } = layout.slots.terminal
    if (activeKey !== null) focusTab(activeKey)
  }
  // The last argument switches the command on: it works just in the slot layout, and just while
  // the drawer is in view.
  usePageCommand('maximize-drawer', () => maximizeDrawer(!isMaximized), !tabsEnabled && isDrawerShown)

  // The first match wins, so the order counts: drafts, then archived sessions, then the sessions
  // of the rail, then other items. Null means that no control is drawn, either because the rail
  // doesn't list the selection or because the item brings its own menu.
  function controlsOf(selection: TaskSelection): ReactNode {
    const key = selectionKey(selection)
    // A draft is settled before the rail is searched. Its menu closes through `onCloseTab`, so
    // that the question about losing the draft is asked from here as well.
    if (draftOfTab(key)) return draftTabMenu(t, () => onCloseTab(key))(key).hiddenListActions
    const item = itemOf(key)
    const archived = findArchivedSession(page, key)
    if (archived) return <TabActionsMenuButton menu={{ sections: page.itemActions.archivedSessionMenu(archived) }} />
    if (item && 'session' in item) {
      return <TabActionsMenuButton menu={{ sections: page.itemActions.sessionMenu(item.session) }} />
    }
    return item && !hasOwnMenu(item) ? <ItemMenuButton page={page} item={item} /> : null
  }
  const rename = (key: string) => renameItem(itemOf(key), page.itemActions)
  if (!tabsEnabled) {
    return (
      <RenameKeyScope onRename={rename}>
        <SlotWorkspace
          page={page}
          tabs={slotTabs}
          slots={shownSlots}
          focused={layout.focused}
          isChatHidden={layout.hidden.includes('chat')}
          isDrawerMaximized={isMaximized}
          onMaximizeDrawer={maximizeDrawer}
          controlsOf={controlsOf}
          onNewTerminal={onNewTerminal}
          emptyChat={empty}
        />
      </RenameKeyScope>
    )
  }
  return (
    <RenameKeyScope onRename={rename}>
      <PaneWorkspace
        page={page}
        tabs={paneTabs}
        state={layout.panes}
        controlsOf={controlsOf}
        wrapTab={(key, tab) => (
          <PaneTabMenu
            page={page}
            tabs={paneTabs}
            state={layout.panes}
            tabKey={key}
            item={itemOf(key)}
            onCloseTab={onCloseTab}
          >
            {tab}
          </PaneTabMenu>
        )}
        onCloseTab={onCloseTab}
        empty={empty}
      />
    </RenameKeyScope>
  )
}
