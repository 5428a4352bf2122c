import { hasAccess } from '#common/account/auth-state.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'

/** Whether hosts and trackers may be asked. Without the account service they always may; `undefined` until that is known. */
export function useProviderAccess(): boolean | undefined {
  const { data: auth } = useAuthState()
  return auth && hasAccess(auth)
}

/** For the `enabled` of a read. */
export const useEnabledWithAccess = (enabled = true): boolean => useProviderAccess() === true && enabled
