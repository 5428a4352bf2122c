import type { CommandHandler } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { guarded } from '#ui/shell/commands/app-command.ts'
import { focusTab } from '../layout/focus-tab.ts'
import type { PaneTabs, SlotTabs, TaskTabs } from '../layout/task-tabs.ts'
import { selectionOfItem, type RailSection } from '../rail/rail-sections.ts'
import { selectionKey, type TaskSelection, type TaskSlot } from '#ui/work/tasks/selection.ts'
import type { SlotStates } from '../slots/slot-state.ts'
import { activeGroupOf, type PaneTabAction, type PaneTabState } from '../tabs/pane-tabs.ts'

/** Handles a command while the page is there, unless a dialog lies over it. */
export function usePageCommand(command: string, handler: CommandHandler, enabled = true): void {
  useZoneCommand(
    useCommandBus(),
    command,
    guarded(() => void handler()),
    { enabled },
  )
}

/** Whoever was in the tab that a key has closed goes on in the next one. */
const goOnAfterClosing = (tabs: TaskTabs) =>
  requestAnimationFrame(() => {
    const next = tabs.activeKey()
    if (next !== null && isFocusLost()) focusTab(next)
  })

interface PaneCommandOptions {
  tabs: PaneTabs
  state: PaneTabState
  enabled: boolean
  onCloseTab: (key: string) => void
}

/** The commands of free tabs. */
export function usePaneCommands({ tabs, state, enabled, onCloseTab }: PaneCommandOptions): void {
  const group = activeGroupOf(state)
  const key = group?.activeKey ?? null
  const hasTabs = enabled && key !== null
  const act = (action: PaneTabAction) => () => {
    tabs.dispatch(action)
    const next = tabs.activeKey()
    if (next !== null && next !== key) focusTab(next)
  }
  const move = (direction: 'left' | 'right') => () => {
    if (group && key !== null) tabs.dispatch({ type: 'moveWithin', groupId: group.id, key, direction })
  }
  usePageCommand('next-tab', act({ type: 'cycle', direction: 'next' }), hasTabs)
  usePageCommand('prev-tab', act({ type: 'cycle', direction: 'previous' }), hasTabs)
  usePageCommand('move-tab-left', move('left'), hasTabs)
  usePageCommand('move-tab-right', move('right'), hasTabs)
  usePageCommand('reopen-closed-tab', act({ type: 'reopenClosed' }), enabled && state.closed.length > 0)
  const closeActive = () => {
    if (key !== null) onCloseTab(key)
    goOnAfterClosing(tabs)
  }
  usePageCommand('close-tab', closeActive, hasTabs)
  for (const index of [0, 1, 2, 3, 4, 5, 6, 7, 8]) {
    // oxlint-disable-next-line react-hooks/rules-of-hooks -- as many on every render
    usePageCommand(`switch-tab-${index + 1}`, act({ type: 'activateIndex', index }), hasTabs)
  }
}

interface SlotCommandOptions {
  tabs: SlotTabs
  focused: TaskSlot
  slots: SlotStates
  enabled: boolean
}

const columns = [
  ['focus-column-chat', 'chat'],
  ['focus-column-changes', 'worktree'],
  ['focus-column-resources', 'resource'],
] as const

/** The commands of the four fixed slots. One that is put away comes back with its command. */
export function useSlotCommands({ tabs, focused, slots, enabled }: SlotCommandOptions): void {
  const focusSlot = (slot: TaskSlot) => () => {
    tabs.showSlot(slot)
    tabs.activateSlot(slot)
    const key = slots[slot].activeKey ?? (slots[slot].tabs[0] && selectionKey(slots[slot].tabs[0]))
    if (key) focusTab(key)
  }
  for (const [command, slot] of columns) {
    // oxlint-disable-next-line react-hooks/rules-of-hooks -- as many on every render
    usePageCommand(command, focusSlot(slot), enabled && (slot === 'chat' || slots[slot].tabs.length > 0))
  }
  const key = slots[focused].activeKey
  const closeFocused = () => {
    if (focused !== 'terminal' || key === null) return tabs.hideSlot(focused)
    tabs.close(key)
    goOnAfterClosing(tabs)
  }
  // With nothing left but the conversation, the key closes the window.
  usePageCommand('close-tab', closeFocused, enabled && focused !== 'chat' && key !== null)
}

/** Leads through the task's sessions in the order of the rail, round and round. */
export function useSessionCommands(
  sections: readonly RailSection[],
  shownKey: string | null,
  onOpen: (selection: TaskSelection) => void,
): void {
  const rows = sections.flatMap((section) => section.rows.filter(({ kind }) => kind === 'session'))
  const sessions = rows.flatMap(({ item }) => (item ? [selectionOfItem(item)] : []))
  const shown = sessions.findIndex((selection) => selectionKey(selection) === shownKey)
  const goTo = (index: number) => () => {
    const next = sessions.at(index % sessions.length)
    if (next) onOpen(next)
  }
  const leadsElsewhere = sessions.length > (shown === -1 ? 0 : 1)
  usePageCommand('session-switcher-next', goTo(shown + 1), leadsElsewhere)
  usePageCommand('session-switcher-prev', goTo(shown === -1 ? -1 : shown - 1), leadsElsewhere)
}
