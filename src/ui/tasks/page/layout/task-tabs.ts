/*
 * Turns commands on tabs into changes of one stored layout. Two objects answer the same commands:
 * one works on the layout's slots, the other sends actions to a reducer for its panes, and neither
 * touches the other's part. Each command reads the store when it is called, and a change that
 * yields the same object is not stored. Focus is led into a tab only after the store has changed,
 * because its content may still have to be drawn. The hook at the end gives both layouts the shape
 * of slots for drawing.
 */
import { useMemo } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { selectionKey, taskSlots, type OpenMode, type TaskSelection, type TaskSlot } from '#ui/work/tasks/selection.ts'
import {
  activateInSlot,
  closeInSlot,
  deriveSlotStates,
  emptySlot,
  openInSlot,
  orderSlot,
  promoteInSlot,
  pruneSlot,
  replaceInSlot,
  slotHolds,
  type SlotStates,
  type SlotTabState,
} from '../slots/slot-state.ts'
import { activeGroupOf, findHolder, keysOf, reducePaneTabs, type PaneTabAction } from '../tabs/pane-tabs.ts'
import { focusTab } from './focus-tab.ts'
import type { LayoutStore, TaskPageLayout } from './page-layout.ts'

/**
 * Only the pane tabs read fromLink; the slot tabs ignore it.
 */
export interface OpenOptions {
  /** The keyboard's focus goes into what opens. */
  focus?: boolean
  /** The tab is opened by a link. */
  fromLink?: { fileKeys: readonly string[] }
}

/** The tabs of a task's page, whichever of the two layouts draws them. Every change is made to what is open now. */
export interface TaskTabs {
  open: (selection: TaskSelection, mode: OpenMode, options?: OpenOptions) => void
  openMany: (selections: readonly TaskSelection[]) => void
  /** Does nothing for a tab that is not open. */
  replace: (fromKey: string, selection: TaskSelection, activate: boolean) => void
  close: (key: string) => void
  promote: (key: string) => void
  activate: (key: string) => void
  isOpen: (key: string) => boolean
  /** The tab in which the person works. */
  activeKey: () => string | null
  /** Drops the tabs whose item is gone. */
  prune: (isValid: (key: string) => boolean) => void
}

/** Only terminals stand in a strip: the rail leads to everything else. */
export const keepsSeveralTabs = (slot: TaskSlot): boolean => slot === 'terminal'

export interface SlotTabs extends TaskTabs {
  activateSlot: (slot: TaskSlot) => void
  showSlot: (slot: TaskSlot) => void
  hideSlot: (slot: TaskSlot) => void
  order: (slot: TaskSlot, keys: readonly string[]) => void
}

/** Nobody works in a slot that shows nothing: keys and the rail are about the conversation again. */
const leaveSlot = (layout: TaskPageLayout, slot: TaskSlot): TaskPageLayout =>
  layout.focused === slot ? { ...layout, focused: 'chat' } : layout

export function createSlotTabs(store: LayoutStore, slotOf: (selection: TaskSelection) => TaskSlot): SlotTabs {
  // Changes one slot and keeps the others as they are. A state that comes back as the same object
  // must give back the same layout, or the store would write and notify for nothing.
  const changeSlot = (slot: TaskSlot, change: (state: SlotTabState) => SlotTabState) =>
    store.update((layout) => {
      const next = change(layout.slots[slot])
      if (next === layout.slots[slot]) return layout
      const changed = { ...layout, slots: { ...layout.slots, [slot]: next } }
      // Closing the only terminal while the terminal slot is focused leaves no tabs there, so
      // focused becomes 'chat'. With a second terminal open it stays 'terminal'.
      return next.tabs.length === 0 ? leaveSlot(changed, slot) : changed
    })
  // Hidden slots are searched too, so a tab in one counts as open.
  const holderOf = (key: string) => taskSlots.find((slot) => slotHolds(store.read().slots[slot], key))
  // A key that no slot holds ends here without a change, which is how replace, close, promote and
  // activate treat unknown tabs.
  const changeHolder = (key: string, change: (state: SlotTabState) => SlotTabState) => {
    const slot = holderOf(key)
    if (slot) changeSlot(slot, change)
  }
  const focusSlot = (slot: TaskSlot) =>
    store.update((layout) => (layout.focused === slot ? layout : { ...layout, focused: slot }))
  const showSlot = (slot: TaskSlot) =>
    store.update((layout) =>
      layout.hidden.includes(slot) ? { ...layout, hidden: layout.hidden.filter((each) => each !== slot) } : layout,
    )

  const tabs: SlotTabs = {
    open(selection, mode, { focus = false } = {}) {
      const key = selectionKey(selection)
      // A tab that is already open stays in the slot that holds it, whatever slotOf would choose
      // now; otherwise the same key could stand in two slots.
      const slot = holderOf(key) ?? slotOf(selection)
      changeSlot(slot, (state) => openInSlot(state, selection, mode, keepsSeveralTabs(slot)))
      // Opening into a hidden slot brings it back, and focusing it makes activeKey answer from it.
      showSlot(slot)
      focusSlot(slot)
      if (focus) focusTab(key)
    },
    openMany(selections) {
      // The first goes in as 'permanent', the rest as 'split'. Each is an update of its own, and
      // the slot of the last one ends up focused.
      for (const [index, selection] of selections.entries()) tabs.open(selection, index === 0 ? 'permanent' : 'split')
    },
    replace: (fromKey, selection, activate) =>
      changeHolder(fromKey, (state) => replaceInSlot(state, fromKey, selection, activate)),
    close: (key) => changeHolder(key, (state) => closeInSlot(state, key)),
    promote: (key) => changeHolder(key, (state) => promoteInSlot(state, key)),
    // Changes the slot's own state only: a hidden slot stays hidden and the focused slot stays the
    // same.
    activate: (key) => changeHolder(key, (state) => activateInSlot(state, key)),
    isOpen: (key) => holderOf(key) !== undefined,
    activeKey: () => store.read().slots[store.read().focused].activeKey,
    prune: (isValid) => taskSlots.forEach((slot) => changeSlot(slot, (state) => pruneSlot(state, isValid))),
    activateSlot: focusSlot,
    showSlot,
    hideSlot(slot) {
      // Has to be read before the update, since hiding can take the focused element off the page.
      const hadFocus = document.activeElement?.closest(`[data-slot-id="${slot}"]`) != null
      store.update((layout) =>
        layout.hidden.includes(slot) ? layout : leaveSlot({ ...layout, hidden: [...layout.hidden, slot] }, slot),
      )
      // Read after the update: if the hidden slot was the focused one, this is the conversation's
      // tab. The keyboard's focus moves only if it was inside the hidden slot and there is a tab
      // to receive it.
      const next = tabs.activeKey()
      if (hadFocus && next !== null) focusTab(next)
    },
    order: (slot, keys) => changeSlot(slot, (state) => orderSlot(state, keys)),
  }
  return tabs
}

export interface PaneTabs extends TaskTabs {
  dispatch: (action: PaneTabAction) => void
}

/** Without previews, whatever is opened stays. */
export function createPaneTabs(store: LayoutStore, hasPreviews: boolean): PaneTabs {
  const panes = () => store.read().panes
  const dispatch = (action: PaneTabAction) =>
    store.update((layout) => {
      // The same panes back means no change, so the layout keeps its identity and nothing is
      // stored.
      const next = reducePaneTabs(layout.panes, action)
      return next === layout.panes ? layout : { ...layout, panes: next }
    })
  return {
    dispatch,
    open(selection, mode, { focus = false, fromLink } = {}) {
      const key = selectionKey(selection)
      // 'split' is sent as a 'permanent' tab with the target 'beside'. 'preview' passes through
      // only when previews are on, and becomes 'permanent' otherwise.
      dispatch({
        type: 'open',
        key,
        mode: hasPreviews && mode === 'preview' ? 'preview' : 'permanent',
        newGroupId: crypto.randomUUID(),
        ...(mode === 'split' && { target: 'beside' }),
        ...(fromLink && { fromLink }),
      })
      if (focus) focusTab(key)
    },
    openMany: (selections) => dispatch({ type: 'openMany', keys: selections.map(selectionKey) }),
    replace: (fromKey, selection, activate) =>
      dispatch({ type: 'replace', fromKey, toKey: selectionKey(selection), activate }),
    close: (key) => dispatch({ type: 'close', key }),
    promote: (key) => dispatch({ type: 'promote', key }),
    activate: (key) => dispatch({ type: 'activate', key }),
    isOpen: (key) => findHolder(panes(), key) !== undefined,
    activeKey: () => activeGroupOf(panes())?.activeKey ?? null,
    prune(isValid) {
      const { groups, closed } = panes()
      // Closed tabs are tested along with the open ones, because the reducer gets only this set
      // and cannot ask isValid itself.
      const validKeys = new Set([...groups.flatMap(keysOf), ...closed].filter(isValid))
      dispatch({ type: 'prune', validKeys })
    },
  }
}

/** The four slots as they are shown. Hidden ones are empty. */
export function useShownSlots(
  store: LayoutStore,
  tabsEnabled: boolean,
  slotOf: (selection: TaskSelection) => TaskSlot,
): SlotStates {
  const layout: TaskPageLayout = usePageValue(store)
  const { slots, hidden, panes } = layout
  // Depends on the parts that are read, not on the whole layout, so a change of the focused slot
  // alone gives back the same object. Panes have no hidden slots; in the other layout a hidden
  // slot is drawn empty while the store keeps its tabs.
  return useMemo(() => {
    if (tabsEnabled) return deriveSlotStates(panes, slotOf)
    const shown = taskSlots.map((slot) => [slot, hidden.includes(slot) ? emptySlot : slots[slot]])
    return Object.fromEntries(shown) as SlotStates
  }, [tabsEnabled, slots, hidden, panes, slotOf])
}
