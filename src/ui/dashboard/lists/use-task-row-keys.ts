import { commandDeclined } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import type { MenuLanding } from '../menus/task-row-items.tsx'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

export interface TaskRowActions {
  star: (rows: readonly DashboardTaskRow[]) => void
  archive: (rows: readonly DashboardTaskRow[]) => void
  delete: (rows: readonly DashboardTaskRow[]) => void
  toggleRead: (rows: readonly DashboardTaskRow[]) => void
  rename: (row: DashboardTaskRow) => void
  open: (row: DashboardTaskRow) => void
  pick: (row: DashboardTaskRow) => void
  pickRange: (row: DashboardTaskRow) => void
  clearPicks: () => void
  /** Opens the row's menu, perhaps with one of its parts. */
  showMenu: (row: DashboardTaskRow, part: MenuLanding | null) => void
  /** Sets a task aside, or takes it up again. */
  hold: (row: DashboardTaskRow) => void
  /** Answers whether there was a row. */
  moveFocus: (steps: number) => boolean
  /** Shows another task beside the list. Answers whether there is one. */
  previewNext: (steps: number) => boolean
}

interface TaskRowKeysOptions {
  zone: KeyboardZoneRef
  /** The row that has the focus. */
  focused: () => DashboardTaskRow | undefined
  /** The rows that are picked, if the one with the focus is among them; else that one. */
  targets: () => readonly DashboardTaskRow[]
  hasPicks: boolean
}

/** The keys of the row that has the focus. They mean nothing while no row has it. */
export function useTaskRowKeys(
  actions: TaskRowActions,
  { zone, focused, targets, hasPicks }: TaskRowKeysOptions,
): void {
  const bus = useCommandBus()
  const onRow = (act: (row: DashboardTaskRow) => void) => () => {
    const row = focused()
    return row && !row.pendingLaunch ? act(row) : commandDeclined
  }
  const onTargets = (act: (rows: readonly DashboardTaskRow[]) => void) => () => {
    const rows = targets()
    return rows.length > 0 ? act(rows) : commandDeclined
  }
  const options = { zone }
  useZoneCommand(bus, 'task-row-star', onTargets(actions.star), options)
  useZoneCommand(bus, 'task-row-archive', onTargets(actions.archive), options)
  useZoneCommand(bus, 'task-row-delete', onTargets(actions.delete), options)
  useZoneCommand(bus, 'task-row-read', onTargets(actions.toggleRead), options)
  useZoneCommand(bus, 'task-row-rename', onRow(actions.rename), options)
  useZoneCommand(bus, 'task-row-open', onRow(actions.open), options)
  useZoneCommand(bus, 'task-row-pick', onRow(actions.pick), options)
  useZoneCommand(bus, 'task-row-pick-range', onRow(actions.pickRange), options)
  const showMenu = (part: MenuLanding | null) => onRow((row) => actions.showMenu(row, part))
  useZoneCommand(bus, 'task-row-menu', showMenu(null), options)
  useZoneCommand(bus, 'task-row-progress', showMenu('progress'), options)
  useZoneCommand(bus, 'task-row-group', showMenu('group'), options)
  useZoneCommand(bus, 'task-row-hold', onRow(actions.hold), options)
  useZoneCommand(bus, 'task-row-next', () => (actions.moveFocus(1) ? undefined : commandDeclined), options)
  useZoneCommand(bus, 'task-row-previous', () => (actions.moveFocus(-1) ? undefined : commandDeclined), options)
  // They lead through what is shown beside the list, wherever the person works.
  useZoneCommand(bus, 'list-next-item', () => (actions.previewNext(1) ? undefined : commandDeclined))
  useZoneCommand(bus, 'list-prev-item', () => (actions.previewNext(-1) ? undefined : commandDeclined))
  useZoneCommand(bus, 'escape', actions.clearPicks, { ...options, enabled: hasPicks })
}
