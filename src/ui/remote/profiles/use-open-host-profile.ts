import { errorMessage } from '#common/text/error-message.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Gives a profile of another machine one on this computer, and shows its windows. Null where a window can't. */
export function useOpenHostProfile(): ((hostId: string, serverId: string) => Promise<void>) | null {
  const t = useTranslation()
  const bridge = getHostBridge()
  const open = bridge?.profiles?.openHostProfile
  if (!open || bridge.bindingKind === 'remote') return null
  return async (hostId, serverId) => {
    try {
      await open(hostId, serverId)
    } catch (err) {
      toast.error({ title: t('profiles.menu.openFailed'), message: errorMessage(err), cause: err })
    }
  }
}
