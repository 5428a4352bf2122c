import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { isRecord } from '#common/json/read.ts'
import { serviceWorkerPath, workerMessages } from '#common/remote-access/service-worker.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { followInstallPrompt } from '../access/install-prompt.ts'

/** Served pages alone have one: a desktop window gets the desktop's own notifications. */
function ServiceWorkerHost() {
  const router = useRouter()
  useEffect(followInstallPrompt, [])
  useEffect(() => {
    const { serviceWorker } = navigator
    if (getHostBridge() || !serviceWorker) return
    logFailure('registering the service worker', serviceWorker.register(serviceWorkerPath, { scope: '/' }))

    const follow = async (address?: string) => {
      const [{ followNotice }, { takePendingNavigation }] = await Promise.all([
        import('./follow-notice.ts'),
        import('./pending-navigation.ts'),
      ])
      // Taken in any case: what was followed must not be followed again by the next page.
      const pending = await takePendingNavigation()
      const next = address ?? pending
      if (next) await followNotice(router, next)
    }
    const hear = ({ data }: MessageEvent<unknown>) => {
      if (isRecord(data) && data.type === workerMessages.navigate && typeof data.url === 'string')
        logFailure('following a notice', follow(data.url))
    }
    // A phone may bring a sleeping page back without a message to it.
    const look = () => document.visibilityState === 'visible' && logFailure('looking for a pressed notice', follow())
    look()
    serviceWorker.addEventListener('message', hear)
    document.addEventListener('visibilitychange', look)
    return () => {
      serviceWorker.removeEventListener('message', hear)
      document.removeEventListener('visibilitychange', look)
    }
  }, [router])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: ServiceWorkerHost } satisfies HostSlot
