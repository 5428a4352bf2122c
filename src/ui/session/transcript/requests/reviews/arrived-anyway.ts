import { toast } from '#ui/components/toasts/toast.tsx'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

/**
 * Whether a prompt has arrived although sending it failed. Either only the answer was lost, or the agent couldn't start
 * and will get the prompt when it does.
 */
export async function hasArrivedAnyway(error: unknown, look: () => Promise<boolean>): Promise<boolean> {
  const hasArrived = await look().catch(() => false)
  if (hasArrived && isDefiniteRefusal(error)) {
    toast.warning({ title: translate('changesOverlay.waitsForAgentStart'), cause: error })
  }
  return hasArrived
}
