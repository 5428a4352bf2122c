import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'

export interface HostProfileTarget {
  hostId: string
  serverId: string
  name: string
  machine: string
}

/** The profile for which the person chooses an account. */
export const hostProfileRequest = createPageValue<HostProfileTarget | null>(null)

/**
 * Gives a profile of another machine one on this computer, and shows its windows. Asks for the account first, where there
 * are accounts. Null where a window can't.
 */
export function useOpenHostProfile(): ((target: HostProfileTarget) => Promise<void>) | null {
  const t = useTranslation()
  const { data: auth } = useAuthState()
  const bridge = getHostBridge()
  const open = bridge?.profiles?.openHostProfile
  if (!open || bridge.bindingKind === 'remote') return null
  return async (target) => {
    if (auth?.serviceConfigured) return hostProfileRequest.set(target)
    try {
      await open(target.hostId, target.serverId)
    } catch (err) {
      toast.error({ title: t('profiles.menu.openFailed'), cause: err })
    }
  }
}
