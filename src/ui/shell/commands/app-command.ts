import { hasAccess } from '#common/account/auth-state.ts'
import type { CommandHandler } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'

/** The window waits for a connection, or may be about to. */
export const isReconnectPending = createPageValue(false)

/** How many covers lie over the whole window. */
export const coverCount = createPageValue(0)

/** Whether the window takes app commands: its workspace is shown, and nothing covers it. */
export function useCommandsEnabled(): boolean {
  const { data: auth } = useAuthState()
  const isCovered = usePageValue(coverCount) > 0
  const isWaiting = usePageValue(isReconnectPending)
  return !isCovered && !isWaiting && auth !== undefined && hasAccess(auth) && !auth.credentialRejected
}

/** Handles a command of the whole window, while commands are enabled. */
export function useAppCommand(command: string, handler: CommandHandler, { enabled = true } = {}): void {
  useZoneCommand(useCommandBus(), command, handler, { enabled: useCommandsEnabled() && enabled })
}

/** For a command that would open something behind a dialog: it does nothing then. */
export const guarded = (handler: () => void) => (): void => {
  if (!hasOpenDialog()) handler()
}
