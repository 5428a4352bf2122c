import type { RefObject } from 'react'
import { commandDeclined } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useKeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'

/** Runs `run` for a command's key while the focus is in the composer, or in the hotkey zone `scope` around it. */
export function useComposerShortcut(
  hotkeyId: string,
  root: RefObject<HTMLElement | null>,
  enabled: boolean,
  run: () => void,
  scope: string | null = null,
): void {
  const chat = useKeyboardZone(scope ?? 'chat')
  const innermost = useKeyboardZone()
  const zone = chat ?? innermost
  const handle = () => {
    const { current: element } = root
    const isInside = scope !== null || element?.contains(document.activeElement)
    if (!element?.isConnected || !isInside) return commandDeclined
    run()
  }
  useZoneCommand(useCommandBus(), hotkeyId, handle, { ...(zone && { zone }), fallbackWhenNoZone: !zone, enabled })
}
