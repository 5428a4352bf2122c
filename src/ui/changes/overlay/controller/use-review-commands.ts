/*
 * Connects the hotkey commands of a changes view with the handlers that its caller passes in. Each
 * command is registered on the shared bus for the same zone and with the same options, so they
 * apply in the same places. This hook holds no state: what a command does is up to the handlers.
 */
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'

interface ReviewCommands {
  filter: () => void
  /**
   * Minus one goes to the previous file and one to the next, so a single handler serves both
   * commands.
   */
  stepFile: (delta: 1 | -1) => void
  stepChange: (delta: 1 | -1) => void
  toggleSidebar: () => void
  showAll: () => void
  comment: () => void
  toggleEditing: () => void
}

/** The keys of a view of changes. They are its own while nothing else has the focus, too. */
export function useReviewCommands(zone: KeyboardZoneRef, commands: ReviewCommands): void {
  const bus = useCommandBus()
  const options = { zone, fallbackWhenNoZone: true }
  useZoneCommand(bus, 'changes-filter', commands.filter, options)
  useZoneCommand(bus, 'changes-prev-file', () => commands.stepFile(-1), options)
  useZoneCommand(bus, 'changes-next-file', () => commands.stepFile(1), options)
  useZoneCommand(bus, 'changes-prev-change', () => commands.stepChange(-1), options)
  useZoneCommand(bus, 'changes-next-change', () => commands.stepChange(1), options)
  useZoneCommand(bus, 'changes-toggle-sidebar', commands.toggleSidebar, options)
  useZoneCommand(bus, 'changes-show-all', commands.showAll, options)
  useZoneCommand(bus, 'changes-comment', commands.comment, options)
  useZoneCommand(bus, 'changes-edit-working-copy', commands.toggleEditing, options)
}
