/*
 * Asks the launcher bridge for waiting tasks when it mounts and again at each navigate signal, and
 * shows them one after another, so the last one stays on screen. It draws nothing.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getLauncherBridge } from '#ui/foundation/launcher/launcher-bridge.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Shows the tasks that the launcher window has started and handed over. */
function useConsumePendingLaunches(): void {
  const router = useRouter()
  useEffect(() => {
    const bridge = getLauncherBridge()
    const showPending = async () => {
      for (const { taskId } of (await bridge.consumePending?.()) ?? []) await showTask(router, { taskId })
    }
    const consume = () => logFailure('RootLayout.consumePendingLauncher', showPending())
    // Fetches what was handed over before this window listened; the signal below only covers later
    // tasks.
    consume()
    return bridge.onNavigate?.(consume)
  }, [router])
}

function PendingLaunches() {
  useConsumePendingLaunches()
  return null
}

export default { windows: ['main'], gates: 'inside', Component: PendingLaunches } satisfies HostSlot
