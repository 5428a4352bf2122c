import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { trackQuietly } from '#ui/foundation/helpers/track-quietly.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Shows the windows of another profile, and starts it where it doesn't run. */
export function useOpenProfile(): (profileId: string | null, via: 'menu' | 'settings' | 'palette') => Promise<void> {
  const t = useTranslation()
  const { app } = useBackendClient()
  return async (profileId, via) => {
    try {
      await getHostBridge()?.profiles?.open?.(profileId)
      trackQuietly(app, 'profileOpened', { via })
    } catch (err) {
      toast.error({ title: t('profiles.menu.openFailed'), cause: err })
    }
  }
}
