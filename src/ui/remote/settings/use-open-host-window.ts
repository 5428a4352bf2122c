import { useMutationState } from '@tanstack/react-query'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { useOpenTargetWindow, type ConnectRequest } from '#ui/remote/data/actions.ts'
import { connectWindowKey } from '#ui/work/machines/remote-keys.ts'
import { reportConnectFailure } from '#ui/remote/data/report-connect-failure.ts'

/** Opens a window on a host, and says why that failed. `password` was typed for it before. */
export function useOpenHostWindow(config: ConnectionConfig, password?: string) {
  const { mutateAsync } = useOpenTargetWindow()
  // Also by another view of the page.
  const opening = useMutationState({
    filters: { mutationKey: connectWindowKey, status: 'pending' },
    select: ({ state }) => (state.variables as ConnectRequest | undefined)?.config.id,
  })
  return {
    isOpening: opening.includes(config.id),
    /** `route` is what the window shows of the host. */
    open: (route?: string) => {
      const request: ConnectRequest = {
        config,
        prompts: { mayAsk: true },
        ...(password && { credentials: { password } }),
        ...(route && { postConnectRoute: route }),
      }
      mutateAsync(request).catch(reportConnectFailure(config))
    },
  }
}
