import type { FileWindowTarget } from '#contract/desktop-channels/page-prompts.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Opens a file in a window of its own; nothing in a browser, or for the files of another machine. */
export function useOpenFileWindow(): ((target: FileWindowTarget) => void) | undefined {
  const host = getHostBridge()
  const open = host?.bindingKind === 'local' ? host.window?.openLocalWindow?.bind(host.window) : undefined
  return open && ((target) => logFailure('opening a file in a new window', open(target)))
}
