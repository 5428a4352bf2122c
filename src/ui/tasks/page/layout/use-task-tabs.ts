/*
 * Gives a task's page its stored layout and the commands on it. Both sets of commands share one
 * store, and the setting picks which of them serves as tabs, so switching layouts loses neither
 * one's state. An effect drops tabs whose item is gone.
 */
import { useEffect, useMemo, useState } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { presenceOf } from '../data/presence.ts'
import { slotOfSelection } from '../data/slot-of.ts'
import type { TaskContents } from '../data/task-contents.ts'
import type { TaskSelection } from '#ui/work/tasks/selection.ts'
import type { SlotStates } from '../slots/slot-state.ts'
import { createLayoutStore, type LayoutStore, type TaskPageLayout } from './page-layout.ts'
import {
  createPaneTabs,
  createSlotTabs,
  useShownSlots,
  type PaneTabs,
  type SlotTabs,
  type TaskTabs,
} from './task-tabs.ts'

export interface TabSettings {
  tabsEnabled: boolean
  previewTabs: boolean
}

export interface UsedTaskTabs {
  tabsEnabled: boolean
  store: LayoutStore
  layout: TaskPageLayout
  tabs: TaskTabs
  slotTabs: SlotTabs
  paneTabs: PaneTabs
  /** What can be seen now. */
  shownSlots: SlotStates
}

export function useTaskTabs(
  taskId: string,
  { tabsEnabled, previewTabs }: TabSettings,
  contents: TaskContents,
): UsedTaskTabs {
  // Made once per mount: a later taskId is not read, so another task needs a new mount.
  const [store] = useState(() => createLayoutStore(taskId))
  const layout = usePageValue(store)
  const latest = useLatest(contents)
  // Reads the contents through a ref, so slotOf and the slot tabs built on it survive every change
  // of contents.
  const slotOf = useMemo(
    () => (selection: TaskSelection) => slotOfSelection(selection, latest.current.resources),
    [latest],
  )
  const slotTabs = useMemo(() => createSlotTabs(store, slotOf), [store, slotOf])
  const paneTabs = useMemo(() => createPaneTabs(store, previewTabs), [store, previewTabs])
  const tabs = tabsEnabled ? paneTabs : slotTabs
  // Prunes only the layout in use; the other gets its turn when the setting switches tabs.
  useEffect(() => tabs.prune((key) => presenceOf(key, contents) !== 'gone'), [tabs, contents])
  return { tabsEnabled, store, layout, tabs, slotTabs, paneTabs, shownSlots: useShownSlots(store, tabsEnabled, slotOf) }
}
