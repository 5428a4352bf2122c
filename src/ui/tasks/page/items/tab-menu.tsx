/*
 * Puts together the context menu of a tab in a pane. The first sections are about the tab's place:
 * pinning, splitting, moving and closing, sent as actions to the tabs or to the caller. The rest
 * are about what the tab shows, and come from the item's menu or, for a preview of an archived
 * session, from that session's own menu. The place sections are worked out from the pane state on
 * each render, so entries that would have no effect are left out.
 */
import { Columns2, Pin, PinOff, X } from 'lucide-react'
import type { ReactElement } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PaneTabContextMenu } from '#ui/session/workspace/strips/tab-menus.tsx'
import { entriesOf, type MenuSection } from '#ui/work/menus/menu-section.ts'
import { tabMoveSection } from '#ui/work/menus/sections/tab-sections.ts'
import type { PaneTabs } from '../layout/task-tabs.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import type { RailItem } from '../rail/rail-sections.ts'
import { parseSelectionKey } from '#ui/work/tasks/selection.ts'
import { findHolder, keysOf, type PaneTabState } from '../tabs/pane-tabs.ts'
import type { TaskPage } from '../task-page.ts'
import { useItemMenu } from './use-item-menu.tsx'

interface PaneTabMenuProps {
  page: TaskPage
  tabs: PaneTabs
  state: PaneTabState
  tabKey: string
  /** What the tab shows; nothing for a draft. */
  item: RailItem | undefined
  onCloseTab: (key: string) => void
  children: ReactElement
}

/** The menu of a free tab: what its place offers, and then what can be done with what it shows. */
export function PaneTabMenu({ page, tabs, state, tabKey, item, onCloseTab, children }: PaneTabMenuProps) {
  const t = useTranslation()
  // Called for archived sessions too, although their sections replace these, because a hook may
  // not depend on a condition. Its dialog is rendered in either case.
  const { sections, dialog } = useItemMenu(page, item)
  const archived = findArchivedSession(page, tabKey)
  const menu = {
    sections: [
      ...placeSections(t, { tabs, state, tabKey, onCloseTab }),
      ...(archived ? page.itemActions.archivedSessionMenu(archived) : sections),
    ],
    dialog,
  }
  return <PaneTabContextMenu menu={menu}>{children}</PaneTabContextMenu>
}

/** The archived session that a tab previews. */
export function findArchivedSession({ contents }: TaskPage, tabKey: string) {
  // The key is narrowed step by step: it has to parse, be a session preview, and its preview id
  // has to name an archived session. Any step that fails gives undefined, and so does a list of
  // archived sessions that is not there yet; the tab then falls back to the menu of its item.
  const selection = parseSelectionKey(tabKey)
  const target = selection?.kind === 'session-preview' ? parsePreviewId(selection.previewId) : undefined
  if (target?.kind !== 'archived') return undefined
  return contents.archivedSessions?.find(({ sessionId }) => sessionId === target.sessionId)
}

type PlaceOptions = Pick<PaneTabMenuProps, 'tabs' | 'state' | 'tabKey' | 'onCloseTab'>

function placeSections(t: Translator, { tabs, state, tabKey: key, onCloseTab }: PlaceOptions): MenuSection[] {
  const group = findHolder(state, key)
  // A key that no group holds has no place, so the menu starts with the sections about the
  // content.
  if (!group) return []
  const keys = keysOf(group)
  const isPinned = group.pinned.includes(key)
  // Pinned and free tabs are moved within their own lists. With a pinned and b, c free, b stands
  // at 0 of its list and cannot move left, although a comes before it.
  const list = isPinned ? group.pinned : group.tabs
  // Gives the handler that closes the others, or false when there is nothing to close. Positions
  // are taken from all keys of the group, but only those in group.tabs count as closable. With
  // keys a, b, c, of which a is pinned and b is the anchor, 'left' covers just a and gives false,
  // while 'right' covers c and gives a handler.
  const closes = (scope: 'others' | 'left' | 'right') => {
    const at = keys.indexOf(key)
    const isIn = (other: string) => {
      const index = keys.indexOf(other)
      return scope === 'others' ? index !== at : scope === 'left' ? index < at : index > at
    }
    return (
      group.tabs.some(isIn) && (() => tabs.dispatch({ type: 'closeMany', groupId: group.id, scope, anchorKey: key }))
    )
  }
  // Returns a handler and dispatches nothing yet, so that both directions can be handed over as
  // callbacks.
  const move = (direction: 'left' | 'right') => () =>
    tabs.dispatch({ type: 'moveWithin', groupId: group.id, key, direction })
  const reorder = tabMoveSection(t, key, {
    onMoveTabLeft: move('left'),
    onMoveTabRight: move('right'),
    // Both checks look the key up in the list when they are called, with the last index as the
    // right end: in a list of three, index 2 can no longer move right.
    canMoveTabLeft: () => list.indexOf(key) > 0,
    canMoveTabRight: () => list.indexOf(key) < list.length - 1,
    isActiveTab: group.activeKey === key && state.activeGroupId === group.id,
  })
  const closeEntry = (scope: 'others' | 'left' | 'right', label: string) => {
    const onSelect = closes(scope)
    // A false from closes is passed on in place of an entry, which keeps a scope without closable
    // tabs out of the menu.
    return onSelect && { id: `close-${scope}`, type: 'action' as const, label, onSelect }
  }
  // Splitting opens this selection a second time in another place, so it needs a key that parses.
  // It also needs more than one tab in the group.
  const selection = parseSelectionKey(key)
  return [
    {
      id: 'tab',
      items: entriesOf(
        {
          id: isPinned ? 'unpin-tab' : 'pin-tab',
          type: 'action',
          label: t(isPinned ? 'taskDetail.tab.unpin' : 'taskDetail.tab.pin'),
          icon: isPinned ? PinOff : Pin,
          onSelect: () => tabs.dispatch({ type: isPinned ? 'unpin' : 'pin', key }),
        },
        keys.length > 1 &&
          selection && {
            id: 'split-tab',
            type: 'action',
            label: t('taskDetail.tab.split'),
            icon: Columns2,
            onSelect: () => tabs.open(selection, 'split'),
          },
      ),
    },
    ...(reorder ? [reorder] : []),
    {
      id: 'close',
      items: entriesOf(
        {
          id: 'close-tab',
          type: 'action',
          label: t('taskDetail.action.closeTab'),
          icon: X,
          shortcut: 'close-tab',
          onSelect: () => onCloseTab(key),
        },
        closeEntry('others', t('taskDetail.tab.closeOthers')),
        closeEntry('left', t('taskDetail.tab.closeLeft')),
        closeEntry('right', t('taskDetail.tab.closeRight')),
      ),
    },
  ]
}
