/*
 * Binds four commands to the row of tabs: two show a neighbour and wrap round at the ends, two
 * move the shown tab and stop there. The handlers work on the caller's `tabs` and `shownIndex` and
 * report through `select` and `actions.move`, so the caller keeps the order and the selection.
 */
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { guarded } from '#ui/shell/commands/app-command.ts'

interface TabCommandOptions<Tab> {
  tabs: readonly Tab[]
  shownIndex: number
  onDashboard: boolean
  select: (id: string) => void
  actions: { move(tab: Tab, direction: -1 | 1): void }
  zone: KeyboardZoneRef
}

export function useDashboardTabCommands<Tab extends { id: string }>(options: TabCommandOptions<Tab>): void {
  const { tabs, shownIndex, onDashboard, select, actions, zone } = options
  const bus = useCommandBus()
  const step = (offset: -1 | 1) =>
    guarded(() => {
      // With no tab shown the index is -1. Of three tabs, next gives (-1 + 1 + 3) % 3 = 0, the
      // first. Previous has to start from 0 to give 2, the last; from -1 it would give 1.
      const start = shownIndex === -1 && offset === -1 ? 0 : shownIndex
      select(tabs[(start + offset + tabs.length) % tabs.length]!.id)
    })
  const move = (offset: -1 | 1) =>
    guarded(() => {
      const tab = tabs[shownIndex]
      if (tab) actions.move(tab, offset)
    })
  const when = (enabled: boolean) => ({ zone, fallbackWhenNoZone: true, enabled: onDashboard && enabled })
  useZoneCommand(bus, 'prev-tab', step(-1), when(tabs.length > 1))
  useZoneCommand(bus, 'next-tab', step(1), when(tabs.length > 1))
  useZoneCommand(bus, 'move-tab-left', move(-1), when(shownIndex > 0))
  useZoneCommand(bus, 'move-tab-right', move(1), when(shownIndex >= 0 && shownIndex < tabs.length - 1))
}
