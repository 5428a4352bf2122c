/*
 * Renders nothing and, while the person is signed in, keeps two listeners that refresh the
 * providers: one for a sign-in page that reports back, one for the window regaining attention.
 * Both go through the same `refresh`, which stamps the time from which the next focus delay
 * counts.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'
import { onConnectReturned, refreshProvidersAfterReturn, scheduleFocusRefresh } from './connect-return.ts'

const betweenRefreshesMs = 10_000

/** Notices that the person has signed in to a provider elsewhere. Without the account service nobody does. */
function ConnectReturnHost() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: auth } = useAuthState()
  const isSignedIn = auth?.authenticated === true
  useEffect(() => {
    if (!isSignedIn) return
    let refreshedAt = Date.now()
    const refresh = (kind: 'link' | 'focus') => {
      refreshedAt = Date.now()
      void refreshProvidersAfterReturn(client, queryClient, kind)
    }
    const isWaiting = () =>
      queryClient
        .getQueryData<readonly ProviderSummary[]>(queryKeys.providers())
        ?.some(({ connections }) => connections.some(({ status }) => status === 'pending' || status === 'auth-failed'))
    // Focus returns reach the first listener too. It skips them, because the second one handles
    // them after its delay.
    const stops = [
      onConnectReturned((kind) => kind === 'link' && refresh('link'), refreshedAt),
      scheduleFocusRefresh({
        // Asked 4 s after the last refresh, this answers 6 s; asked again then, it answers 0 and
        // the refresh runs. Once no connection is waiting, it answers undefined and nothing runs.
        delayOf: () => (isWaiting() ? Math.max(0, refreshedAt + betweenRefreshesMs - Date.now()) : undefined),
        refresh: () => refresh('focus'),
      }),
    ]
    return () => stops.forEach((stop) => stop())
  }, [client, queryClient, isSignedIn])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: ConnectReturnHost } satisfies HostSlot
