/*
 * Turns the progress of a connect that a link began for another window into one lasting toast in
 * this one. The machine is named from the saved hosts or, in a window of another machine, from the
 * switch targets. Two refs remember which toast is shown and which one the person has closed.
 */
import { useEffect, useRef } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useSavedConnections, useSwitchTargets } from '#ui/work/machines/reads.ts'
import { useConnectProgress } from '../data/window-values.ts'

/** Says that a link has another window open, which shows only once its machine answers. */
export function useDeepLinkWindowToast(isHostWindow: boolean): void {
  const t = useTranslation()
  const progress = useConnectProgress()
  // Undefined for any other connect, which keeps both queries off and leaves no title, so no
  // toast.
  const configId = progress?.reason === 'deep-link' && !progress.ownWindow ? progress.configId : undefined
  const { data: saved = [] } = useSavedConnections(configId !== undefined && !isHostWindow)
  const { data: targets = [] } = useSwitchTargets(configId !== undefined && isHostWindow)
  const named = (isHostWindow ? targets : saved).find(({ id }) => id === configId)?.name ?? progress?.name
  const title = configId && t('deepLink.window.title', { host: named || t('deepLink.window.unnamedHost') })
  const message = t('deepLink.window.message')

  const shown = useRef<string>(undefined)
  const dismissed = useRef<string>(undefined)
  useEffect(() => {
    const id = title && `deep-link-window:${configId}`
    if (shown.current && shown.current !== id) toast.dismiss(shown.current)
    shown.current = id || undefined
    // Forgetting the closed toast once the connect is over lets a later link to the same machine
    // show it again.
    if (!id) dismissed.current = undefined
    else if (dismissed.current !== id) {
      toast.info({ id, title, message, duration: Infinity, onUserDismiss: () => (dismissed.current = id) })
    }
  }, [configId, title, message])
}

function DeepLinkWindowHost() {
  useDeepLinkWindowToast(getHostBridge()?.bindingKind === 'remote')
  return null
}

export default { windows: ['main'], gates: 'outside', Component: DeepLinkWindowHost } satisfies HostSlot
