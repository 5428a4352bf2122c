import { commandDeclined } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useKeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { focusBeside } from '#ui/components/primitives/layers/focusable.ts'
import { findNextRegion } from '#ui/shell/panels/panel-focus.ts'

/**
 * Lets people without a pointer leave a terminal, in which Tab belongs to the program. It handles the keys that lead to
 * the page's next area, where there is no next area.
 */
export function TerminalExits() {
  useExit('region-cycle-next', 1)
  useExit('region-cycle-prev', -1)
  return null
}

function useExit(command: string, step: 1 | -1): void {
  useZoneCommand(
    useCommandBus(),
    command,
    () => {
      const terminal = document.activeElement?.closest('.xterm')
      const region = findNextRegion(step)
      if (!terminal || (region && !region.contains(terminal))) return commandDeclined
      return focusBeside(terminal, step)
    },
    { zone: useKeyboardZone() },
  )
}
