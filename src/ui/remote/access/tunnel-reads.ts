import { useQuery } from '@tanstack/react-query'
import type { PairedDevice, TunnelState } from '#common/remote-access/tunnel.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

const notKnown: TunnelState = { status: 'off' }
const noDevices: readonly PairedDevice[] = []

/** The way from paired devices to this back end. Events keep it current. */
export function useTunnelState(enabled = true) {
  const { tunnel } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.tunnelState(),
    queryFn: () => tunnel.getState(),
    placeholderData: notKnown,
    enabled,
  })
}

/** The browsers that are signed in, this one too. */
export function useTunnelDevices() {
  const { tunnel } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.tunnelDevices(),
    queryFn: (): Promise<readonly PairedDevice[]> => tunnel.listDevices(),
    placeholderData: noDevices,
  })
}
