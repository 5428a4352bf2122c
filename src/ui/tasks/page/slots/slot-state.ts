/*
 * Works out the next state of a slot from the present one without changing what it is given. Tabs
 * are told apart by their `selectionKey`, and `activeKey` and `previewKey` refer to tabs by that
 * same key. Where an update has nothing to do, such as closing a tab that isn't there, the same
 * object comes back, so callers can compare by identity. The last two functions work on the
 * grouped layout instead: one sorts its tabs into slots, the other finds the place of a dropped
 * tab.
 */
import { findHolder, keysOf, type PaneTabState } from '../tabs/pane-tabs.ts'
import {
  parseSelectionKey,
  selectionKey,
  taskSlots,
  type OpenMode,
  type TaskSelection,
  type TaskSlot,
} from '#ui/work/tasks/selection.ts'

/** What one slot of the workspace shows. */
export interface SlotTabState {
  tabs: readonly TaskSelection[]
  /**
   * Null when no tab is active, which can also be so while tabs are open.
   */
  activeKey: string | null
  /** Gives its place to the next preview. */
  previewKey: string | null
  /** The slot's tabs stand side by side. */
  split: boolean
}

export type SlotStates = Readonly<Record<TaskSlot, SlotTabState>>

export const emptySlot: SlotTabState = { tabs: [], activeKey: null, previewKey: null, split: false }
export const emptySlots: SlotStates = { chat: emptySlot, worktree: emptySlot, terminal: emptySlot, resource: emptySlot }

/**
 * Compares keys and not objects, so a selection built anew still finds its tab. A null key finds
 * nothing and gives -1.
 */
const indexOfKey = ({ tabs }: SlotTabState, key: string | null) => tabs.findIndex((tab) => selectionKey(tab) === key)
export const slotHolds = (slot: SlotTabState, key: string): boolean => indexOfKey(slot, key) >= 0

/** Nothing changed when it answers the very state that it was given. */
export function openInSlot(
  slot: SlotTabState,
  selection: TaskSelection,
  mode: OpenMode,
  keepsSeveralTabs: boolean,
): SlotTabState {
  const key = selectionKey(selection)
  const { tabs, activeKey, previewKey, split } = slot
  const isThere = slotHolds(slot, key)
  // Opening the preview for good takes its mark away. In any other case the mark stays for now,
  // and the branches below decide.
  const previewLeft = mode === 'permanent' && previewKey === key ? null : previewKey

  // A slot marked as split but left with a single tab is not treated as side by side, unless a
  // split is asked for.
  if (mode === 'split' || (split && tabs.length > 1)) {
    if (isThere) {
      const isUnchanged = activeKey === key && previewLeft === previewKey && split
      return isUnchanged ? slot : { ...slot, activeKey: key, previewKey: previewLeft, split: true }
    }
    // The new pane goes to the end, and a preview that was there remains the preview.
    if (mode === 'split') return { tabs: [...tabs, selection], activeKey: key, previewKey, split: true }
    // Among panes side by side, the new tab takes the place of the active one: `ab` with a active
    // becomes `cb` when c opens. With no active tab it is added instead. The check matters, as
    // `with(-1, …)` would overwrite the last tab.
    const place = indexOfKey(slot, activeKey)
    const next = place < 0 ? [...tabs, selection] : tabs.with(place, selection)
    // Without the null check, a split with neither a preview nor an active tab would count as
    // equal, and the new tab would become a preview.
    const replacesPreview = previewKey !== null && previewKey === activeKey
    return { tabs: next, activeKey: key, previewKey: replacesPreview ? key : previewKey, split: next.length > 1 }
  }

  if (keepsSeveralTabs) {
    if (isThere) return { ...slot, activeKey: key, previewKey: previewLeft }
    return {
      tabs: [...tabs, selection],
      activeKey: key,
      previewKey: mode === 'preview' ? key : previewKey,
      split: false,
    }
  }
  // A slot for one tab drops whatever else it held. The same object comes back only if the tab
  // already stands there alone, active and not split.
  const isAlone = tabs.length === 1 && isThere && activeKey === key && !split
  return isAlone ? slot : { tabs: [selection], activeKey: key, previewKey: null, split: false }
}

/** The tab beside it becomes active. */
export function closeInSlot(slot: SlotTabState, key: string): SlotTabState {
  const index = indexOfKey(slot, key)
  if (index < 0) return slot
  const tabs = slot.tabs.toSpliced(index, 1)
  // After the removal, `index` points at the tab that stood to the right. If the last one was
  // closed, the new last one is taken. In `abc`, closing b leads to c, and closing c leads to b.
  // An emptied slot has no neighbour, so its active key becomes null.
  const neighbour = tabs[index] ?? tabs.at(-1)
  return {
    tabs,
    activeKey: slot.activeKey === key ? (neighbour ? selectionKey(neighbour) : null) : slot.activeKey,
    previewKey: slot.previewKey === key ? null : slot.previewKey,
    split: slot.split && tabs.length > 1,
  }
}

/** The new tab inherits place, and is no preview. Without `activate` it is active only where the old one was. */
export function replaceInSlot(
  slot: SlotTabState,
  fromKey: string,
  selection: TaskSelection,
  activate: boolean,
): SlotTabState {
  const key = selectionKey(selection)
  if (!slotHolds(slot, fromKey) || fromKey === key) return slot
  // It may stand there already.
  const rest = slotHolds(slot, key) ? closeInSlot(slot, key) : slot
  // The place is looked up in `rest`, as removing a duplicate may have shifted it: replacing b by
  // a in `ab` leaves `b`, now at 0. The active key is read from `slot`, since closing the
  // duplicate may have moved it to a neighbour. If b was active and a is replaced by b, b stays
  // active.
  return {
    ...rest,
    tabs: rest.tabs.with(indexOfKey(rest, fromKey), selection),
    activeKey: activate || slot.activeKey === fromKey ? key : slot.activeKey,
    previewKey: rest.previewKey === fromKey ? null : rest.previewKey,
  }
}

/**
 * A key that the slot doesn't hold is ignored, so the active key can't come to name a missing tab
 * this way.
 */
export const activateInSlot = (slot: SlotTabState, key: string): SlotTabState =>
  slot.activeKey === key || !slotHolds(slot, key) ? slot : { ...slot, activeKey: key }

export const promoteInSlot = (slot: SlotTabState, key: string): SlotTabState =>
  slot.previewKey === key ? { ...slot, previewKey: null } : slot

export function orderSlot(slot: SlotTabState, order: readonly string[]): SlotTabState {
  // A tab missing from `order` gets -1 and goes to the front. Such tabs keep their order among
  // themselves, because the sort is stable.
  const placeOf = (tab: TaskSelection) => order.indexOf(selectionKey(tab))
  const tabs = slot.tabs.toSorted((one, other) => placeOf(one) - placeOf(other))
  return tabs.every((tab, at) => tab === slot.tabs[at]) ? slot : { ...slot, tabs }
}

export function pruneSlot(slot: SlotTabState, isValid: (key: string) => boolean): SlotTabState {
  // Tabs are closed one after another, so the active key moves on until it meets a tab that stays.
  // With b active in `abc` and both b and c invalid, it goes to c and then to a.
  return slot.tabs
    .map(selectionKey)
    .filter((key) => !isValid(key))
    .reduce(closeInSlot, slot)
}

/** The slots as they would be if the groups of tabs were sorted into them. */
export function deriveSlotStates(layout: PaneTabState, slotOf: (selection: TaskSelection) => TaskSlot): SlotStates {
  // Keys that can't be parsed are dropped here. The others keep the order of the groups and of the
  // keys within them.
  const open = layout.groups.flatMap((group) =>
    keysOf(group).flatMap((key) => {
      const selection = parseSelectionKey(key)
      return selection ? [{ key, selection, group, slot: slotOf(selection) }] : []
    }),
  )
  const activeGroup = layout.groups.find(({ id }) => id === layout.activeGroupId)
  const stateOf = (slot: TaskSlot): SlotTabState => {
    const own = open.filter((tab) => tab.slot === slot)
    const shown = own.filter(({ key, group }) => group.activeKey === key)
    // Several groups can each have an active tab in the same slot. The one of the active group
    // wins, otherwise the first group that has one.
    const active = shown.find(({ group }) => group === activeGroup) ?? shown[0]
    return {
      tabs: own.map(({ selection }) => selection),
      activeKey: active?.key ?? null,
      previewKey: own.find(({ key, group }) => group.previewKey === key)?.key ?? null,
      split: new Set(own.map(({ group }) => group.id)).size > 1,
    }
  }
  // `fromEntries` loses the names of the keys, hence the cast. It holds only as long as
  // `taskSlots` lists every slot.
  return Object.fromEntries(taskSlots.map((slot) => [slot, stateOf(slot)])) as unknown as SlotStates
}

/** Where a dropped tab goes: pinned where it lands among pinned ones. `keys` is the group's order, the tab in it. */
export function placeDroppedTab(state: PaneTabState, key: string, groupId: string, keys: readonly string[]) {
  const group = state.groups.find(({ id }) => id === groupId)
  const isPinnedHere = (each: string | undefined) => each !== undefined && (group?.pinned.includes(each) ?? false)
  const at = keys.indexOf(key)
  const [before, after] = [keys[at - 1], keys[at + 1]]
  const wasPinned = findHolder(state, key)?.pinned.includes(key) ?? false
  // A tab before a pinned one is pinned, whatever it was. One that was pinned also stays so right
  // behind the pinned ones or at the very start. With a and b pinned, b dropped between a and a
  // free c stays pinned, while a free tab in that spot stays free.
  const pinned = isPinnedHere(after) || (wasPinned && (before === undefined || isPinnedHere(before)))
  const list = (group?.[pinned ? 'pinned' : 'tabs'] ?? []).filter((each) => each !== key)
  // The index counts without the tab itself, as if it had been taken out first. If the next tab is
  // missing or belongs to the other list, the tab goes to the end. In the example above, c is not
  // among the pinned tabs, so b gets index 1 after a.
  const index = after === undefined ? -1 : list.indexOf(after)
  return { pinned, index: index < 0 ? list.length : index }
}
