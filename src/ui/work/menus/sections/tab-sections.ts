import { ArrowLeft, ArrowRight } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuSection } from '../menu-section.ts'

export interface TabMoves<Tab> {
  onMoveTabLeft?: ((tab: Tab) => void) | undefined
  onMoveTabRight?: ((tab: Tab) => void) | undefined
  canMoveTabLeft?: ((tab: Tab) => boolean) | undefined
  canMoveTabRight?: ((tab: Tab) => boolean) | undefined
  /** Shortcuts are shown only on the active tab, because they move no other one. */
  isActiveTab: boolean
}

/** The entries that move a tab; undefined for a tab that can't be moved. */
export function tabMoveSection<Tab>(t: Translator, tab: Tab, moves: TabMoves<Tab>): MenuSection | undefined {
  const { onMoveTabLeft, onMoveTabRight, canMoveTabLeft, canMoveTabRight, isActiveTab } = moves
  const items = entriesOf(
    onMoveTabLeft &&
      canMoveTabLeft?.(tab) && {
        id: 'move-tab-left',
        type: 'action',
        label: t('taskDetail.action.moveLeft'),
        icon: ArrowLeft,
        onSelect: () => onMoveTabLeft(tab),
        ...(isActiveTab && { shortcut: 'move-tab-left' }),
      },
    onMoveTabRight &&
      canMoveTabRight?.(tab) && {
        id: 'move-tab-right',
        type: 'action',
        label: t('taskDetail.action.moveRight'),
        icon: ArrowRight,
        onSelect: () => onMoveTabRight(tab),
        ...(isActiveTab && { shortcut: 'move-tab-right' }),
      },
  )
  return items.length > 0 ? { id: 'reorder', items } : undefined
}
