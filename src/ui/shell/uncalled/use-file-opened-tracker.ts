import { useCallback } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Answers a function to call with the kind of each file view that is opened. */
export function useFileOpenedTracker(source: string, host: string): (kind: string) => void {
  const { app } = useBackendClient()
  return useCallback(
    (kind) => {
      const window = getHostBridge()?.bindingKind ?? 'browser'
      // A count that is lost is nothing to trouble anybody with.
      app.track('fileOpened', { source, host, kind, window }).catch(() => {})
    },
    [app, source, host],
  )
}
