import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Shows the windows of another profile, and starts it where it doesn't run. */
export function useOpenProfile(): (profileId: string | null) => Promise<void> {
  const t = useTranslation()
  return async (profileId) => {
    try {
      await getHostBridge()?.profiles?.open?.(profileId)
    } catch (err) {
      toast.error({ title: t('profiles.menu.openFailed'), cause: err })
    }
  }
}
