import type { TaskWindowTarget } from '#contract/desktop-channels/page-prompts.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Opens a task in a window of its own; nothing where that can't be done. A local window can't show another machine's task. */
export function useOpenTaskWindow(): ((target: TaskWindowTarget) => void) | undefined {
  const host = getHostBridge()
  const open =
    host?.bindingKind === 'remote'
      ? host.remote?.openTaskWindow?.bind(host.remote)
      : host?.window?.openLocalWindow?.bind(host.window)
  return open && ((target) => logFailure('opening a task in a new window', open(target)))
}
